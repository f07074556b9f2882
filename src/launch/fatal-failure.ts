import { app, showErrorBox } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'
import { describeFailure } from './foreign-files.ts'

const logger = { error: (text: string) => void process.stderr.write(`${maskSecrets(text)}\n`) }

/** For what fails before a start, or in its own recovery. Ends the process. */
export async function handleFatalLauncherFailure(cause: unknown): Promise<void> {
  const detail = maskSecrets(stackOf(cause))
  logger.error(`kvr-plugin-desktop: fatal launcher failure: ${detail}`)
  if (!app.isReady()) {
    // A user who started it by its icon reads nothing else. Without a browser there is no window to tell it in.
    const text = describeFailure(cause, app.path('userData'))
    await showErrorBox(app.name, maskSecrets(text)).catch(() => undefined)
    await app.exit(1)
  }
  try {
    // What has failed may be the loading of the program itself.
    const { presentStartupRecovery } = await import('../recovery/present-recovery.ts')
    const { relaunch } = await import('./process-end.ts')
    if ((await presentStartupRecovery({ detail, stage: 'runtime-ready', logger })) === 'restart') {
      relaunch()
      await app.exit(0)
    }
  } catch (error) {
    logger.error(`kvr-plugin-desktop: fatal recovery window failure: ${stackOf(error)}`)
  }
  await app.exit(1)
}
