/*
 * Asks for a profile name in a native window whose page answers by navigating to addresses of a
 * private scheme. Each such navigation is cancelled and its address parsed, so the page stays
 * where it is while the answer is handled. A submitted name goes to the owner's callback; success
 * closes the window, failure sends an error event into the page. Handlers and awaited work compare
 * their own window with the current one before they touch shared state.
 */
import type { Window } from 'desktop-webview'
import { createWindow } from 'desktop-webview'
import type { DesktopLocale } from '../common/native-texts.ts'
import { readPageAnswer } from '../common/page-answer.ts'
import { ensureNativeUiProtocol, NATIVE_UI_ROOT, nativeUiUrl, revealApplication } from './native-page.ts'

const PROFILE_CREATE_SCHEME = 'kvr-profile-create:'
const MAX_NAME_QUERY_BYTES = 1024

const TEXTS: Record<DesktopLocale, { title: string; failed: string }> = {
  en: {
    title: 'Add Profile',
    failed: 'The Profile could not be created. Check the name and try again.',
  },
  zh: {
    title: '添加配置',
    failed: '配置创建失败，请检查名称后重试。',
  },
}

export interface ProfileCreateWindowOptions {
  /** Gets the trimmed name. A failure leaves the window open for another try. */
  onSubmit(name: string): unknown
  locale: DesktopLocale
}

/** A small native window that asks for the name of a new profile. */
export class ProfileCreateWindow {
  readonly #options: ProfileCreateWindowOptions
  /** Forgotten when it closes: what still runs for it then finds another window here, or none. */
  #window: Window | undefined
  #busy = false

  constructor(options: ProfileCreateWindowOptions) {
    this.#options = options
  }

  open(): void {
    if (this.#window) {
      revealApplication(this.#window)
      return
    }
    const { locale } = this.#options
    const { title } = TEXTS[locale]
    const window = createWindow({ title, width: 480, height: 360, minWidth: 420, minHeight: 330, resizable: false })
    this.#window = window
    // A submit of an earlier window may still be running, or have succeeded, and both leave the
    // flag set; without this reset the new window would ignore its buttons.
    this.#busy = false
    window.page.on('titleChanged', (event) => event.cancel())
    window.page.on('willNavigate', (event) => {
      event.cancel()
      const action = parseProfileCreateAction(event.url)
      if (action) void this.#handleAction(window, action)
    })
    window.page.on('rendererGone', () => window.destroy())
    window.once('readyToShow', () => {
      if (this.#window === window) window.show()
    })
    window.once('closed', () => {
      if (this.#window === window) this.#window = undefined
    })
    this.#load(window).catch(() => {
      if (this.#window === window) this.close()
    })
  }

  close(): void {
    const window = this.#window
    // Forgotten before it closes, so an open() that follows at once builds a new window instead of
    // revealing the closing one.
    this.#window = undefined
    window?.close()
  }

  async #load(window: Window): Promise<void> {
    ensureNativeUiProtocol(NATIVE_UI_ROOT)
    await window.page.load(`${nativeUiUrl(NATIVE_UI_ROOT, 'profile-create/index.html')}?locale=${this.#options.locale}`)
  }

  async #handleAction(window: Window, action: ProfileCreateAction): Promise<void> {
    // While a submit runs, a second one and a cancel are both dropped.
    if (this.#window !== window || this.#busy) return
    if (action.action === 'cancel') return this.close()
    const name = action.name.trim()
    if (!name) return
    this.#busy = true
    try {
      await this.#options.onSubmit(name)
      if (this.#window === window) this.close()
    } catch {
      // A late failure of a replaced window must not clear the flag that now guards the new
      // window's submit.
      if (this.#window !== window) return
      this.#busy = false
      // Quoted as JSON, the text becomes a complete string literal within the script.
      const detail = JSON.stringify(TEXTS[this.#options.locale].failed)
      const script = `dispatchEvent(new CustomEvent('kvr-profile-create-error', { detail: ${detail} }))`
      await window.page.runScript(script).catch(() => undefined)
    }
  }
}

type ProfileCreateAction = { action: 'cancel' } | { action: 'submit'; name: string }

export function parseProfileCreateAction(address: string): ProfileCreateAction | undefined {
  const answer = readPageAnswer(address, PROFILE_CREATE_SCHEME)
  if (!answer) return
  const { name: action, query } = answer
  if (action === 'cancel' && !query.length) return { action }
  const [key, name] = query[0] ?? []
  if (action !== 'submit' || query.length !== 1 || key !== 'name' || name === undefined) return
  // The limit counts UTF-8 bytes before trimming: 341 Chinese characters of 3 bytes make 1023 and
  // pass, 342 make 1026 and yield undefined.
  if (Buffer.byteLength(name) <= MAX_NAME_QUERY_BYTES) return { action, name }
}
