import type { Bridge, KeyPress } from '../../contract.ts'
import type { Link } from './linked-worlds.ts'
import type { ByteWriting, Wire } from './wire.ts'

export interface WorldOptions {
  /** The function that carries text to the main process. It is taken off the global object at once. */
  binding: string
  /** The function through which the main process speaks to this world. */
  hear: string
  /**
   * Present for the page that a bridge script belongs to. `toPage` and `fromPage` are the link's events; by `key`
   * the main process knows this world.
   */
  bridge?: { origin: string; toPage: string; fromPage: string; key: string }
  pieceLength: number
  /** The page has a window, which is asked before it closes. */
  hasWindow: boolean
  /** The events by which the page's own world tells that it wants a window, or to record. */
  windowWanted: string
  recordingWanted: string
}

/**
 * The runtime's own world in every frame of a page. Answers whether the bridge script may run. It is sent there as text, and
 * may use nothing but its arguments and what a page offers.
 */
export function runtimeWorld(
  options: WorldOptions,
  linkWorlds: (outgoing: string, incoming: string, end: 'runtime') => Link,
  wire: (pieceLength: number, bytesAs: ByteWriting) => Wire,
  applicationManners: (edit: (editing: string) => void, keyOf: (event: KeyboardEvent) => KeyPress) => void,
): boolean {
  const world = globalThis as any
  const binding = world[options.binding] as ((text: string) => void) | undefined
  delete world[options.binding]
  if (!binding) return false
  const isMain = window === window.top

  // Newer browsers do it themselves, a hundred times faster.
  const toBase64 = (bytes: any) => {
    if (bytes.toBase64) return bytes.toBase64()
    const parts: string[] = []
    for (let at = 0; at < bytes.length; at += 0x6000)
      parts.push(btoa(String.fromCharCode(...bytes.subarray(at, at + 0x6000))))
    return parts.join('')
  }
  const fromBase64 = (text: string, room?: any) => {
    if (room?.setFromBase64) return room.setFromBase64(text)
    const letters = atob(text)
    const bytes = room ?? new Uint8Array(letters.length)
    for (let at = 0; at < letters.length; at += 1) bytes[at] = letters.charCodeAt(at)
    return bytes
  }
  /** Large bytes on their way, which the main process fetches and brings piece by piece. */
  const leaving = new Map<number, Blob>()
  const arriving = new Map<number, Uint8Array>()
  let lastLeaving = 0
  const { write, reader } = wire(options.pieceLength, {
    write: (bytes) => {
      if (bytes instanceof Uint8Array && bytes.length < options.pieceLength / 2) return toBase64(bytes)
      const blob = bytes instanceof Blob ? bytes : new Blob([bytes as Uint8Array<ArrayBuffer>])
      if (!blob.size) return ''
      lastLeaving += 1
      leaving.set(lastLeaving, blob)
      return { id: lastLeaving, size: blob.size }
    },
    read: (written) => {
      if (typeof written === 'string') return fromBase64(written)
      const bytes = arriving.get(written.id) ?? new Uint8Array()
      arriving.delete(written.id)
      return bytes
    },
  })
  const takeBytes = (id: number, size: number, at: number, piece: string) => {
    if (!at) arriving.set(id, new Uint8Array(size))
    fromBase64(piece, arriving.get(id)?.subarray(at))
  }
  const giveBytes = async (id: number, at: number, length: number) => {
    const blob = leaving.get(id)
    if (blob && at + length >= blob.size) leaving.delete(id)
    return blob && toBase64(new Uint8Array(await blob.slice(at, at + length).arrayBuffer()))
  }
  const tell = (...message: unknown[]) => {
    for (const piece of write(message)) binding(piece)
  }

  // ---- what the main process wants to know of every page

  /** For commands, keyboards of other scripts have the Latin letters, too. */
  const letterOf = ({ ctrlKey, metaKey, keyCode }: KeyboardEvent) =>
    (ctrlKey || metaKey) && keyCode >= 65 && keyCode <= 90 ? String.fromCharCode(keyCode).toLowerCase() : undefined
  const keyOf = (event: KeyboardEvent): KeyPress => ({
    key: letterOf(event) ?? event.key,
    code: event.code,
    control: event.ctrlKey,
    shift: event.shiftKey,
    alt: event.altKey,
    meta: event.metaKey,
  })
  const interceptors = new Map<number, { choose: (key: KeyPress) => string | undefined; afterPage: boolean }>()
  const intercept = (event: KeyboardEvent, afterPage: boolean) => {
    const key = keyOf(event)
    for (const [id, interceptor] of interceptors) {
      const choice = interceptor.afterPage === afterPage ? interceptor.choose(key) : undefined
      if (choice === undefined) continue
      event.preventDefault()
      event.stopImmediatePropagation()
      tell('choice', id, choice)
      return
    }
  }
  const interceptUnused = (event: KeyboardEvent) => {
    if (!event.defaultPrevented) intercept(event, true)
  }
  /** Keys that the main process itself presses are for the browser. Unlike a keyboard's they have no place. */
  let forBrowser = false
  addEventListener(
    'keydown',
    (event) => {
      if (!event.isTrusted) return
      if (forBrowser && !event.code) return event.stopImmediatePropagation()
      tell('key', keyOf(event))
      addEventListener('keydown', interceptUnused, { once: true })
      intercept(event, false)
    },
    true,
  )
  addEventListener('mousedown', (event) => event.isTrusted && tell('mouse'), { capture: true, passive: true })

  applicationManners((editing) => tell('edit', editing), keyOf)

  // Addresses that no web page has are messages to the application. Left alone, the browser would
  // ask whether to start another program.
  ;(world.navigation as any)?.addEventListener('navigate', (event: any) => {
    const { url } = event.destination
    if (/^(https?|about|blob|data|javascript):/.test(url) || !event.cancelable) return
    event.preventDefault()
    tell('navigate', url)
  })

  // A page may write what it likes into its address, and the browser keeps many copies of each that it ever had.
  const mostLetters = 4_000_000
  const lettersEachMs = 64
  let letters = mostLetters
  let countedAt = 0
  ;(world.navigation as any)?.addEventListener('navigate', (event: any) => {
    const { url, sameDocument } = event.destination
    if (!sameDocument || !event.cancelable) return
    const now = performance.now()
    letters = Math.min(mostLetters, letters + (now - countedAt) * lettersEachMs)
    countedAt = now
    if (url.length > letters) event.preventDefault()
    else letters -= url.length
  })

  // Like the browser itself, this listens only to a page that the user has just touched.
  const open = (url: string) => {
    if (navigator.userActivation.isActive) tell('open', url)
  }
  const openElsewhere = (event: MouseEvent) => {
    if (event.defaultPrevented || event.button > 1) return
    const link = event.composedPath().find((node) => node instanceof Element && node.matches('a[href], area[href]'))
    if (!link) return
    const { href, target } = link as HTMLAnchorElement
    const opensHere =
      !target ||
      /^_(self|top|parent)$/i.test(target) ||
      (!/^_blank$/i.test(target) && !!document.querySelector(`iframe[name=${CSS.escape(target)}]`))
    const another = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
    if ((opensHere && !another) || href.startsWith('javascript:')) return
    event.preventDefault()
    open(href)
  }
  addEventListener('click', openElsewhere)
  addEventListener('auxclick', openElsewhere)
  addEventListener(options.windowWanted, (event) => open(String((event as CustomEvent).detail)))
  addEventListener(options.recordingWanted, (event) => tell('record', (event as CustomEvent).detail))

  let title: string | undefined
  if (isMain) {
    // A click into another frame takes the focus from here, but not from the page.
    const reportFocus = () => setTimeout(() => tell('focus', document.hasFocus()))
    addEventListener('focus', reportFocus)
    addEventListener('blur', reportFocus)

    // Only a page that the user has touched may ask before it goes; the main process touches it.
    if (options.hasWindow) addEventListener('beforeunload', (event) => event.preventDefault())

    const reportTitle = () => {
      if (document.title === title) return
      title = document.title
      // The browser itself keeps no more of it.
      tell('title', title.slice(0, 4096))
    }
    const watchTitle = () => {
      reportTitle()
      const watched = { childList: true, characterData: true, subtree: true }
      if (document.head) new MutationObserver(reportTitle).observe(document.head, watched)
    }
    if (document.readyState === 'loading') addEventListener('DOMContentLoaded', watchTitle)
    else watchTitle()
    addEventListener('DOMContentLoaded', () =>
      requestAnimationFrame(() => requestAnimationFrame(() => tell('painted'))),
    )
    // Who can type need not wait for the page's scripts.
    addEventListener('focusin', () => requestAnimationFrame(() => tell('painted')), { once: true })
  }

  // ---- messages

  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<(...values: any[]) => void>>()
  let last = 0
  const read = reader()
  const hear = (piece: string) => {
    const [kind, ...message] = read(piece) ?? []
    if (kind === 'answer') {
      const [id, error, value] = message
      const call = calls.get(id)
      calls.delete(id)
      if (error === undefined) call?.resolve(value)
      else call?.reject(new Error(error))
    } else if (kind === 'message') {
      const [channel, values] = message
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(...values)
    } else if (kind === 'title') {
      // Without a title the browser would show the page's address.
      title = message[0] || '\u200b'
      document.title = title!
    } else if (kind === 'keysForBrowser') {
      forBrowser = message[0]
    } else if (kind === 'recording') {
      const [id, detail] = message
      dispatchEvent(new CustomEvent(`${options.recordingWanted}-${id}`, { detail }))
    }
  }
  world[options.hear] = Object.assign(hear, { interceptors, tell, takeBytes, giveBytes, extensions: {} })

  const { bridge } = options
  if (!bridge || !isMain || location.origin !== bridge.origin) return false

  // ---- the bridge

  const page = globalThis as unknown as { desktopBridge: Bridge }
  const link = linkWorlds(bridge.toPage, bridge.fromPage, 'runtime')
  const ask = (kind: string, ...message: unknown[]) =>
    new Promise<any>((resolve, reject) => {
      last += 1
      calls.set(last, { resolve, reject })
      tell(kind, last, ...message)
    })
  // The main process hears of this stop, tells it from others by `key`, and writes the paths into `answer`.
  const pathsForFiles = (files: readonly File[]) => {
    const { key } = bridge
    // biome-ignore lint/style/useConst: written from outside while the function stands still
    let answer: string[] = []
    // biome-ignore lint/suspicious/noDebugger: see above
    if (key && files.length) debugger
    return files.map((_, index) => answer[index] ?? '')
  }
  // Whoever drops files wants their paths at once, and may do so before the main process has prepared that by itself.
  addEventListener('dragenter', () => void ask('files'), { capture: true, once: true, passive: true })
  page.desktopBridge = {
    call: (channel, ...values) => ask('call', channel, values),
    send: (channel, ...values) => tell('send', channel, values),
    listen: (channel, listener) => {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all)
      const call = (...values: any[]) => listener(...values)
      all.add(call)
      return () => void all.delete(call)
    },
    expose: (name, api) => void link('expose', name, api),
    runInPage: (run, ...values) => void link('run', String(run), ...values),
    pathsForFiles,
    findPaths: async (files) => {
      await ask('files')
      return pathsForFiles(files)
    },
  }
  return true
}
