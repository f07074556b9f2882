import type { KeyPress } from '../contract.ts'

/** What a text menu offers, and the keys that mean the same. */
export const EDITING = { cut: 'x', copy: 'c', paste: 'v', selectAll: 'a' } as const

export type Editing = keyof typeof EDITING

/**
 * An application's window shows nothing of the browser around it. What the page itself does with a key or a right
 * click goes first; finding, loading anew, zoom and editing stay. Runs inside every frame: it may use nothing but its
 * arguments and what a page offers.
 */
export function applicationManners(edit: (editing: Editing) => void, keyOf: (event: KeyboardEvent) => KeyPress) {
  const isMac = navigator.platform.startsWith('Mac')
  const isBrowserCommand = (event: KeyboardEvent) => {
    const { altKey, shiftKey } = event
    const key = keyOf(event).key.toLowerCase()
    if (['f1', 'f7', 'f12'].includes(key)) return true
    if (key === 'escape') return shiftKey
    if (!(isMac ? event.metaKey : event.ctrlKey) || altKey) return false
    // Where text has styles, it underlines.
    if (key === 'u' && (event.target as HTMLElement).isContentEditable) return false
    return key.length === 1 ? (shiftKey ? 'abcdijkmnopstuy' : 'dhjnopstu').includes(key) : shiftKey && key === 'delete'
  }
  /** A prevented event counts as used, so whoever prevents it must come last, also after listeners that were added late. */
  const last = <Name extends 'keydown' | 'contextmenu'>(name: Name, act: (event: WindowEventMap[Name]) => void) =>
    addEventListener(name, () => addEventListener(name, act, { once: true }), true)

  last('keydown', (event) => {
    if (isBrowserCommand(event)) event.preventDefault()
  })
  last('contextmenu', (event) => {
    if (event.defaultPrevented) return
    event.preventDefault()
    const offered = offerFor(event.composedPath()[0] as HTMLElement)
    if (offered.length) openMenu(offered, event.clientX, event.clientY)
  })

  const offerFor = (target: HTMLElement): Editing[] => {
    const field = target.closest?.<HTMLInputElement>('input, textarea')
    const types = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit']
    if (field?.disabled || types.includes(field?.type ?? '')) return []
    const selected = field ? field.selectionStart !== field.selectionEnd : !getSelection()?.isCollapsed
    const copy: Editing[] = selected && field?.type !== 'password' ? ['copy'] : []
    if (!field && !target.isContentEditable) return copy
    if (field?.readOnly) return [...copy, 'selectAll']
    return [...copy.flatMap((): Editing[] => ['cut', 'copy']), 'paste', 'selectAll']
  }

  const texts: Record<Editing, string> = navigator.language.startsWith('zh')
    ? { cut: '剪切', copy: '复制', paste: '粘贴', selectAll: '全选' }
    : { cut: 'Cut', copy: 'Copy', paste: 'Paste', selectAll: 'Select all' }

  const openMenu = (offered: Editing[], x: number, y: number) => {
    const menu = document.createElement('div')
    // Goes away by itself when the user does anything else, and takes no focus from the text.
    menu.popover = 'auto'
    menu.style.cssText = `all:initial;position:fixed;inset:auto;left:${x}px;top:${y}px;margin:0;border:0;background:none`
    const root = menu.attachShadow({ mode: 'closed' })
    const style = new CSSStyleSheet()
    style.replaceSync(`
      [role=menu] { color-scheme: light dark; padding: 4px; border-radius: 8px; box-shadow: 0 4px 16px #0004;
        font: 13px/1.5 system-ui, sans-serif; cursor: default; user-select: none;
        color: light-dark(#1c1e21, #eceef1); background: light-dark(#fff, #2d2f33); border: 1px solid light-dark(#dfe1e6, #3d4046) }
      [role=menuitem] { min-width: 120px; padding: 3px 12px; border-radius: 5px }
      .active { color: #fff; background: #2f6fed }`)
    root.adoptedStyleSheets = [style]
    const list = document.createElement('div')
    list.role = 'menu'
    root.append(list)

    let active = -1
    const activate = (index: number) => {
      active = index
      for (const [at, item] of [...list.children].entries()) item.classList.toggle('active', at === index)
    }
    const choose = (editing: Editing | undefined) => {
      menu.hidePopover()
      if (editing) edit(editing)
    }
    const press = (event: KeyboardEvent) => {
      const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
      if (step) activate((active + step + offered.length + (active < 0 && step < 0 ? 1 : 0)) % offered.length)
      else if (event.key === 'Enter') choose(offered[active])
      else return menu.hidePopover()
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    for (const [index, editing] of offered.entries()) {
      const item = document.createElement('div')
      item.role = 'menuitem'
      item.textContent = texts[editing]
      item.onpointerenter = () => activate(index)
      item.onmousedown = (event) => event.preventDefault()
      item.onmouseup = () => choose(editing)
      list.append(item)
    }
    addEventListener('keydown', press, true)
    menu.addEventListener('beforetoggle', ({ newState }) => {
      if (newState === 'open') return
      removeEventListener('keydown', press, true)
      // The page's styles don't reach it, and neither do those that would hide it now.
      menu.style.display = 'none'
    })
    menu.addEventListener('toggle', ({ newState }) => {
      if (newState === 'closed') menu.remove()
    })
    document.documentElement.append(menu)
    menu.showPopover()
    const { right, bottom, width, height } = menu.getBoundingClientRect()
    if (right > innerWidth) menu.style.left = `${Math.max(0, x - width)}px`
    if (bottom > innerHeight) menu.style.top = `${Math.max(0, y - height)}px`
  }
}
