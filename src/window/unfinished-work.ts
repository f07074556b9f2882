import type { Release, Window } from 'desktop-webview'
import { app, showMessageBox } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { withinTime } from '../common/within-time.ts'

/** What the user does that ends work, or takes away what it needs. */
export type Interruption = 'quit' | 'restart' | 'sign-out' | 'switch-organisation'

/**
 * Answers one sentence for each thing that would be lost or broken off, in the given language. Another organisation
 * takes away the same as a sign-out.
 */
export type FindUnfinished = (
  by: Exclude<Interruption, 'switch-organisation'>,
  locale: DesktopLocale,
) => readonly string[] | Promise<readonly string[]>

interface UnfinishedWorkOptions {
  window(): Window | undefined
  locale(): DesktopLocale
  logError(text: string): void
  ask?: typeof showMessageBox
}

const TEXTS = {
  en: {
    question: {
      quit: 'Quit Velquarin now?',
      restart: 'Restart Velquarin now?',
      'sign-out': 'Sign out now?',
      'switch-organisation': 'Change the organisation now?',
    },
    unfinished: 'This isn’t finished yet:',
    more: (count: number) => `and ${count} more`,
    anyway: {
      quit: 'Quit Anyway',
      restart: 'Restart Anyway',
      'sign-out': 'Sign Out Anyway',
      'switch-organisation': 'Change Anyway',
    },
    cancel: 'Cancel',
  },
  zh: {
    question: {
      quit: '现在退出 Velquarin？',
      restart: '现在重启 Velquarin？',
      'sign-out': '现在退出登录？',
      'switch-organisation': '现在切换企业？',
    },
    unfinished: '以下内容尚未完成：',
    more: (count: number) => `以及另外 ${count} 项`,
    anyway: {
      quit: '仍然退出',
      restart: '仍然重启',
      'sign-out': '仍然退出登录',
      'switch-organisation': '仍然切换',
    },
    cancel: '取消',
  },
}

/** Whoever is asked stands still: a user who wants to quit must not wait for that. */
const LOOK_MS = 2000
const MOST_SENTENCES = 8

/** Asks the user before something ends that they would miss. */
export class UnfinishedWork {
  readonly #options: UnfinishedWorkOptions
  readonly #finders = new Set<{ find: FindUnfinished }>()
  #asking = false
  #isEnding = false

  constructor(options: UnfinishedWorkOptions) {
    this.#options = options
  }

  /** Hears of each interruption before it happens, until released. */
  register(find: FindUnfinished): Release {
    const finder = { find }
    this.#finders.add(finder)
    return () => void this.#finders.delete(finder)
  }

  /** Whether nothing is in the way, or the user wants it all the same. While they are asked, nothing else is allowed. */
  async mayInterrupt(by: Interruption): Promise<boolean> {
    // Who has decided to quit isn't asked again when the end takes its time.
    if (this.#isEnding) return true
    if (this.#asking) return false
    this.#asking = true
    try {
      const found = await this.#find(by)
      const agrees = !found.length || !app.hasDisplay || (await this.#ask(by, found))
      if (agrees && by === 'quit') this.#isEnding = true
      return agrees
    } finally {
      this.#asking = false
    }
  }

  async #find(by: Interruption): Promise<string[]> {
    const locale = this.#options.locale()
    const answers = [...this.#finders].map(({ find }) =>
      withinTime(Promise.try(find, by === 'switch-organisation' ? 'sign-out' : by, locale), LOOK_MS).catch((error) => {
        this.#options.logError(`kvr-plugin-desktop: unfinished work could not be looked for: ${messageOf(error)}`)
      }),
    )
    return (await Promise.all(answers)).flatMap((sentences) => sentences ?? [])
  }

  async #ask(by: Interruption, found: string[]): Promise<boolean> {
    const { question, unfinished, more, anyway, cancel } = TEXTS[this.#options.locale()]
    const rows = found.slice(0, MOST_SENTENCES)
    if (found.length > rows.length) rows.push(more(found.length - rows.length))
    const window = this.#options.window()
    const box = {
      type: 'warning',
      message: question[by],
      detail: [unfinished, ...rows.map((row) => `• ${row}`)].join('\n'),
      buttons: [anyway[by], cancel],
      defaultId: 1,
      cancelId: 1,
    } as const
    const { response } = await (this.#options.ask ?? showMessageBox)(box, window?.visible ? window : undefined)
    return response === 0
  }
}
