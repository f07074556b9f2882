import type { MessageBoxOptions } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { withinTime } from '../common/within-time.ts'

export interface NativeFatalRecoveryOperations {
  locale: DesktopLocale
  /** Answers the index of the chosen button. */
  show(options: MessageBoxOptions): Promise<number>
  /** Answers where the diagnostics archive is. */
  writeReport(): Promise<string>
  /** Makes everything ready; what it answers switches the plugins off. */
  prepareDisable?: () => Promise<() => Promise<unknown>>
  /** An install that waits for its verdict. Until then plugins can't be switched off. */
  pendingInstall?: { packageName: string; restore(): Promise<unknown> }
}

const TEXTS = {
  en: {
    title: 'Velquarin could not start',
    message: 'Choose a recovery action',
    exit: 'Exit',
    restart: 'Restart',
    disable: 'Back up and disable third-party plugins',
    restore: (name: string) => `Restore pre-install configuration (${name})`,
    confirmation: {
      title: 'Confirm plugin recovery',
      message: 'Back up and persistently disable third-party plugins in this profile?',
      detail:
        'The custom Profile patch will be backed up and removed from composition. Installed files, sessions, accounts and workspaces will not be deleted.',
      buttons: ['Cancel', 'Confirm recovery'],
    },
  },
  zh: {
    title: 'Velquarin 启动失败',
    message: '请选择恢复操作',
    exit: '退出',
    restart: '重启',
    disable: '备份并停用第三方插件',
    restore: (name: string) => `恢复安装前配置（${name}）`,
    confirmation: {
      title: '确认恢复插件配置',
      message: '备份并持续停用当前配置的第三方插件？',
      detail: '自定义 Profile patch 将备份后撤出。安装文件、会话、账号和工作区数据不会删除。',
      buttons: ['取消', '确认恢复'],
    },
  },
}

const REPORT_WAIT_MS = 1000
const MAX_CAUSE = 4000
const MAX_FAILURE = 2000

/** The last resort of a start that failed: a box of the system's, which needs neither a host nor a page. */
export class NativeFatalRecovery {
  readonly #operations: NativeFatalRecoveryOperations
  #outcome: Promise<'restart' | 'quit'> | undefined

  constructor(operations: NativeFatalRecoveryOperations) {
    this.#operations = operations
  }

  /** There is one question. Whatever fails after it shares its answer. */
  run(error: string): Promise<'restart' | 'quit'> {
    this.#outcome ??= this.#ask(error)
    return this.#outcome
  }

  async #ask(error: string): Promise<'restart' | 'quit'> {
    const { locale, show, writeReport } = this.#operations
    const texts = TEXTS[locale]
    const report = await withinTime(writeReport(), REPORT_WAIT_MS).catch(() => undefined)
    const cause = maskSecrets(error).slice(-MAX_CAUSE)
    const change = this.#offeredChange()
    let failure = ''
    for (;;) {
      const answer = await show({
        type: 'error',
        title: texts.title,
        message: texts.message,
        detail: [cause, failure, report].filter(Boolean).join('\n\n'),
        buttons: [texts.exit, texts.restart, ...(change ? [change.label] : [])],
        defaultId: 1,
        cancelId: 0,
      })
      if (answer === 0) return 'quit'
      if (answer === 1) return 'restart'
      if (answer !== 2 || !change) continue
      try {
        if (await change.run()) return 'restart'
      } catch (cause) {
        failure = maskSecrets(messageOf(cause)).slice(-MAX_FAILURE)
      }
    }
  }

  /** The one thing that can be done about the profile. Answers whether it was done. */
  #offeredChange(): { label: string; run(): Promise<boolean> } | undefined {
    const { locale, pendingInstall, prepareDisable, show } = this.#operations
    const texts = TEXTS[locale]
    if (pendingInstall) {
      return {
        label: texts.restore(pendingInstall.packageName),
        run: async () => {
          await pendingInstall.restore()
          return true
        },
      }
    }
    if (!prepareDisable) return undefined
    return {
      label: texts.disable,
      run: async () => {
        const disable = await prepareDisable()
        if ((await show({ type: 'warning', ...texts.confirmation, defaultId: 0, cancelId: 0 })) !== 1) return false
        await disable()
        return true
      },
    }
  }
}
