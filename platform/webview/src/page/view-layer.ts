import type { ControlChoice } from './view-hints.ts'

/**
 * Draws views over a page and hears what the user does to them. Runs inside the page, in the runtime's own
 * world: it may use nothing but its argument and what a page offers. Places inside a view are its page's.
 */
export function viewLayer(tell: (...message: unknown[]) => void) {
  interface View {
    host: HTMLElement
    canvas: HTMLCanvasElement
    keys: HTMLTextAreaElement
    /** What the picture shows, and how much larger than usual its page is drawn there, as on a small screen. */
    size: { width: number; height: number; scale: number }
    zoom: number
    drawn: number
    /** Whether the picture shows what the view's own size is, and not one that its page was told. */
    own: boolean
    dropped: File[]
    choose(choice: ControlChoice): void
    focus(): void
  }
  const views = new Map<number, View>()
  let pictures = 0

  const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
    Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey)

  /** A picture of the view's own size lies where it was drawn; another one is made to fit, and never larger than it is. */
  const arrange = ({ host, canvas, size, zoom, own }: View) => {
    const [width, height] = [size.width / zoom, size.height / zoom]
    const room = { width: host.clientWidth, height: host.clientHeight }
    const scale = own ? 1 : Math.min(1, room.width / width, room.height / height)
    canvas.style.width = `${width * scale}px`
    canvas.style.height = `${height * scale}px`
    canvas.style.left = own ? '0' : `${(room.width - width * scale) / 2}px`
    host.style.background = own ? '#fff' : '#808080'
  }

  const create = (id: number): View => {
    const host = document.createElement('div')
    const root = host.attachShadow({ mode: 'closed' })
    const canvas = document.createElement('canvas')
    // Takes the keyboard, and what an input method composes.
    const keys = document.createElement('textarea')
    host.style.cssText =
      'all:initial;position:fixed;z-index:var(--desktop-view-layer, 2147483647);overflow:hidden;background:#fff'
    canvas.style.cssText = 'position:absolute;left:0;top:0;z-index:-1'
    keys.style.cssText = 'position:absolute;width:1px;height:1px;opacity:0;border:0;padding:0;resize:none'
    root.append(canvas, keys)
    document.documentElement.append(host)
    const view: View = {
      host,
      canvas,
      keys,
      size: { width: 1, height: 1, scale: 1 },
      zoom: 1,
      drawn: 0,
      own: true,
      dropped: [],
      choose: (choice) => chooseFor(choice),
      focus: () => focus(),
    }
    views.set(id, view)

    /** One of the view's page, as large as it is here. */
    const pixel = () => (canvas.getBoundingClientRect().width / view.size.width) * view.size.scale
    const placeOf = (event: MouseEvent) => {
      const { x, y } = canvas.getBoundingClientRect()
      return {
        x: (event.clientX - x) / pixel(),
        y: (event.clientY - y) / pixel(),
        modifiers: modifiersOf(event),
      }
    }

    // ---- the pointer

    const BUTTONS = ['left', 'middle', 'right', 'back', 'forward']
    const HELD: [number, string][] = [
      [1, 'left'],
      [2, 'right'],
      [4, 'middle'],
    ]
    const point = (type: string) => (event: MouseEvent) => {
      const { deltaX = 0, deltaY = 0 } = event as WheelEvent
      const held = HELD.find(([bit]) => event.buttons & bit)?.[1] ?? 'none'
      const button = type === 'mouseMoved' || type === 'mouseWheel' ? held : (BUTTONS[event.button] ?? 'left')
      const details = { type, button, buttons: event.buttons, clickCount: event.detail, deltaX, deltaY }
      tell('view', id, 'mouse', { ...placeOf(event), ...details })
      event.preventDefault()
      event.stopPropagation()
      if (type !== 'mousePressed') return
      // The candidates of an input method appear there.
      const place = host.getBoundingClientRect()
      keys.style.left = `${event.clientX - place.x}px`
      keys.style.top = `${event.clientY - place.y}px`
      focus()
    }
    const focus = () => {
      byKeyboard = false
      keys.focus({ preventScroll: true })
      showFocus()
    }
    host.addEventListener('pointerdown', ({ pointerId }) => host.setPointerCapture(pointerId))
    host.addEventListener('mousedown', point('mousePressed'))
    host.addEventListener('mouseup', point('mouseReleased'))
    host.addEventListener('mousemove', point('mouseMoved'))
    host.addEventListener('mouseleave', () => tell('view', id, 'mouse', { type: 'mouseMoved', x: -1, y: -1 }))
    host.addEventListener('wheel', point('mouseWheel'), { passive: false })
    for (const name of ['click', 'auxclick', 'dblclick'])
      host.addEventListener(name, (event) => event.stopPropagation())
    host.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      event.stopPropagation()
    })

    // ---- the keyboard

    let byKeyboard = true
    const showFocus = () => {
      const focused = root.activeElement === keys
      host.style.outline = focused && byKeyboard ? '2px solid Highlight' : ''
      host.style.outlineOffset = '-2px'
    }
    keys.addEventListener('focus', () => {
      tell('view', id, 'focus', true)
      showFocus()
    })
    keys.addEventListener('blur', () => {
      tell('view', id, 'focus', false)
      byKeyboard = true
      showFocus()
    })
    const isMac = navigator.platform.startsWith('Mac')
    const press = (type: string) => (event: KeyboardEvent) => {
      event.stopPropagation()
      // Everything else, Tab too, is for the view's page; this key leads from one part of a window to the next.
      if (event.key === 'F6') return keys.blur()
      // Some keys only begin a sign, or are known by nothing but the sign that follows.
      if (event.isComposing || ['Process', 'Dead', 'Unidentified', '\0'].includes(event.key)) return
      event.preventDefault()
      // On some keyboards a third and fourth sign of a key needs what is otherwise a command.
      const third = event.getModifierState('AltGraph') || (isMac && event.altKey && !event.ctrlKey && !event.metaKey)
      const command = !third && (event.ctrlKey || event.metaKey || event.altKey)
      const typed = event.key === 'Enter' ? '\r' : event.key
      const details = { type, key: event.key, code: event.code, windowsVirtualKeyCode: event.keyCode }
      const text = type === 'keyDown' && !command && typed.length === 1 ? typed : undefined
      const modifiers = third ? 8 * Number(event.shiftKey) : modifiersOf(event)
      tell('view', id, 'key', { ...details, text, modifiers, location: event.location, autoRepeat: event.repeat })
    }
    keys.addEventListener('keydown', press('keyDown'))
    keys.addEventListener('keyup', press('keyUp'))
    keys.addEventListener('compositionupdate', ({ data }) => tell('view', id, 'compose', data))
    keys.addEventListener('compositionend', ({ data }) => {
      keys.value = ''
      tell('view', id, 'text', data)
    })
    // What comes without a key: from a menu of the system, by dictation, as a picked sign.
    keys.addEventListener('input', (event) => {
      if ((event as InputEvent).isComposing || !keys.value) return
      tell('view', id, 'text', keys.value)
      keys.value = ''
    })
    for (const name of ['copy', 'cut'])
      keys.addEventListener(name, (event) => {
        event.preventDefault()
        tell('view', id, 'edit', name)
      })

    // ---- what is dragged here from elsewhere

    const drag = (type: string) => (event: DragEvent) => {
      event.preventDefault()
      event.stopPropagation()
      const { types, items, files, effectAllowed } = event.dataTransfer!
      const texts = [...types].filter((kind) => kind !== 'Files')
      const data = texts.map((mimeType) => ({ mimeType, data: event.dataTransfer!.getData(mimeType) }))
      const fileCount = [...items].filter(({ kind }) => kind === 'file').length
      view.dropped = [...files]
      tell('view', id, 'drag', { ...placeOf(event), type, items: data, fileCount, effectAllowed })
    }
    host.addEventListener('dragenter', drag('dragEnter'))
    host.addEventListener('dragover', drag('dragOver'))
    host.addEventListener('dragleave', drag('dragCancel'))
    host.addEventListener('drop', drag('drop'))

    // ---- lists and calendars, which a browser shows outside of the page

    let control: HTMLElement | undefined
    const chooseFor = (choice: ControlChoice) => {
      control?.remove()
      const scale = pixel()
      const shift = canvas.offsetLeft
      const answer = (value: string) => tell('view', id, 'chosen', value)
      const created = choice.options
        ? listOf(choice.options)
        : Object.assign(document.createElement('input'), choice.input)
      created.style.cssText = `all:revert;position:absolute;box-sizing:border-box;margin:0;opacity:0;pointer-events:none;
        left:${choice.x * scale + shift}px;top:${choice.y * scale}px;width:${choice.width * scale}px;height:${choice.height * scale}px;
        font-size:${choice.fontSize * scale}px`
      created.tabIndex = -1
      created.addEventListener(choice.options ? 'change' : 'input', () => answer(created.value))
      control = created
      root.append(created)
      // The browser opens it where the control lay when it was last measured.
      created.getBoundingClientRect()
      try {
        created.showPicker()
      } catch {
        // Nobody has touched this page lately, so the view's page asked by itself.
      }
    }
    return view
  }

  const listOf = (options: NonNullable<ControlChoice['options']>) => {
    const list = document.createElement('select')
    let group: HTMLOptGroupElement | undefined
    for (const { label, disabled, selected, index, inGroup } of options) {
      const option = new Option(label, String(index), selected, selected)
      option.disabled = disabled
      if (inGroup === undefined) group = undefined
      else if (group?.label !== inGroup) {
        group = Object.assign(document.createElement('optgroup'), { label: inGroup })
        list.append(group)
      }
      ;(group ?? list).append(option)
    }
    return list
  }

  // Every document of the page begins without views.
  tell('view', 'all', 'begun')
  // The page's zoom may have changed, and with it what is as large as a view.
  addEventListener('resize', () => tell('view', 'all', 'resized'))

  return {
    place: (id: number, bounds: { x: number; y: number; width: number; height: number }, zoom: number) => {
      const view = views.get(id) ?? create(id)
      // Bounds are the window's; the page that draws may be zoomed.
      const { style } = view.host
      style.left = `${bounds.x / zoom}px`
      style.top = `${bounds.y / zoom}px`
      style.width = `${bounds.width / zoom}px`
      style.height = `${bounds.height / zoom}px`
      view.zoom = zoom
      arrange(view)
    },
    remove: (id: number) => {
      views.get(id)?.host.remove()
      views.delete(id)
    },
    draw: async (id: number, picture: string, size: View['size'], own: boolean) => {
      pictures += 1
      const turn = pictures
      const bytes = Uint8Array.from(atob(picture), (letter) => letter.charCodeAt(0))
      const image = await createImageBitmap(new Blob([bytes]))
      const view = views.get(id)
      // A larger picture may be read later than the next one.
      if (!view || view.drawn > turn) return
      Object.assign(view, { drawn: turn, size, own })
      const { canvas } = view
      if (canvas.width !== image.width) canvas.width = image.width
      if (canvas.height !== image.height) canvas.height = image.height
      canvas.getContext('2d')?.drawImage(image, 0, 0)
      arrange(view)
    },
    /** What assistive technology says of the view, whose picture it can't read. */
    name: (id: number, title: string) => {
      const hint = navigator.language.startsWith('zh') ? '网页，按 F6 离开' : 'web page, F6 leaves it'
      const view = views.get(id)
      if (view) view.keys.ariaLabel = [title, hint].filter(Boolean).join(' – ')
    },
    pointer: (id: number, shape: string) => {
      const view = views.get(id)
      if (view) view.host.style.cursor = shape
    },
    choose: (id: number, choice: ControlChoice) => views.get(id)?.choose(choice),
    focus: (id: number) => views.get(id)?.focus(),
    dropped: (id: number, index: number) => views.get(id)?.dropped[index],
  }
}
