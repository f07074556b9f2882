import type { Notice } from 'desktop-webview'
import { app } from 'desktop-webview'
import { messageOf } from '../common/message-of.ts'
import type { DesktopLocale } from '../common/native-texts.ts'
import { installDesktopChildProcessLogging } from '../diagnostics/child-process-logging.ts'
import { followTimeZone } from '../system/time-zone.ts'
import { nativeDialogs } from './native-application.ts'
import type { SecondStart } from './run.ts'
import { installFatalRecoveryEvents, installShutdownRequests } from './shutdown.ts'
import type { Startup } from './startup.ts'

const BROWSER_ENDS = { tooMany: 3, withinMs: 60_000 }
/** Whoever clicks twice at the beginning sees the window soon enough. */
const SLOW_START_S = 5
const STARTING: Record<DesktopLocale, Notice> = {
  en: { title: 'Still starting', body: 'The window follows.' },
  zh: { title: '正在启动', body: '窗口稍后会出现。' },
}

const NEWER = {
  en: {
    message: 'There is a newer version of Velquarin.',
    detail: 'This one goes on as it is. To use the newer one, quit Velquarin and start it again.',
    buttons: ['OK'],
  },
  zh: {
    message: 'Velquarin 有更新的版本。',
    detail: '当前版本会继续运行。要使用新版本，请退出 Velquarin 后重新启动。',
    buttons: ['好'],
  },
}

/** Responds to what happens to this process from outside, or by mistake. The answer ends that. */
export function followProcessEvents(start: Startup): () => void {
  const { logger, incidents, end, question, progress, runtime } = start
  const replaceBrowser = browserReplacement(start)
  const undo = [
    installDesktopChildProcessLogging(app, logger, (gone) => {
      if (end.requested) return
      incidents.childGone(gone)
      // A start fails by it, and only the browser with the main window has no name.
      if (gone.type === 'browser' && !gone.name && progress.healthy) void replaceBrowser()
    }),
    installShutdownRequests(process, app, end.quit, () => runtime.mayInterrupt('quit')),
    installFatalRecoveryEvents(process, {
      logger,
      capture: incidents.fatalError,
      stopHost: () => question.stopHost(),
      recover: (detail, hostStopped) => question.ask(detail, hostStopped),
      finish: (answer) => question.follow(answer),
    }),
    followTimeZone(),
  ]
  const tellOfNewer = newerVersionNotice(start)
  // Until the very end: a user who starts the application while it ends wants it back.
  app.on('secondInstance', (second) => {
    if (end.requested) return second.cancel()
    const { hasDisplay, builtAt } = (second.data ?? {}) as Partial<SecondStart>
    if (hasDisplay && !app.hasDisplay) {
      // No window of this one would ever be seen, so it makes way.
      end.quit(0)
      return second.cancel()
    }
    if (question.show()) return
    runtime.show()
    tellOfNewer(builtAt)
    if (progress.healthy || process.uptime() < SLOW_START_S) return
    runtime.showNotification(STARTING[nativeDialogs().locale])
  })
  return () => {
    for (const each of undo) each()
  }
}

/** Says once that the files were replaced: this process stays the version as which it has started. */
function newerVersionNotice({ logger }: Startup): (builtAt: number | undefined) => void {
  const startedAt = Date.now() - process.uptime() * 1000
  let isTold = false
  return (builtAt = 0) => {
    if (isTold || builtAt <= startedAt) return
    isTold = true
    const { locale, show } = nativeDialogs()
    show({ type: 'info', ...NEWER[locale] }).catch((error) => logger.errorCause(error))
  }
}

/** The window comes back with another browser, unless that one ends as soon, too. */
function browserReplacement({ question, runtime }: Startup): () => Promise<void> {
  let ends: number[] = []
  return async () => {
    const now = performance.now()
    ends = [...ends.filter((time) => now - time < BROWSER_ENDS.withinMs), now]
    if (ends.length < BROWSER_ENDS.tooMany) {
      try {
        return await runtime.restoreWindow()
      } catch (error) {
        // Nobody could see or end the application any more.
        return await question.interrupt(messageOf(error))
      }
    }
    const detail = 'The browser that draws the window has ended three times within a minute.'
    // The recovery comes when the host has stopped, or never, as it needs a browser too.
    runtime.showNotification({ title: app.title, body: detail })
    await question.interrupt(detail)
  }
}
