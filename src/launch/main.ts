import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { app } from 'desktop-webview'
import { maskSecrets } from '../common/mask-secrets.ts'
import { stackOf } from '../common/message-of.ts'
import { desktopAppIdentity, desktopLaunchKvrHomeDirectory, desktopPlatformUserDataDirectory } from './app-identity.ts'
import { start } from './start.ts'

// The application lives on in the tray.
app.on('windowsClosed', () => undefined)

/** Chooses who this process is and where it keeps its state, then starts the desktop. */
async function run(): Promise<void> {
  const identity = desktopAppIdentity(app.isPackaged, app.name)
  app.name = identity.productName
  const userData = desktopPlatformUserDataDirectory(process.platform, homedir(), app.path('appData'), identity)
  await mkdir(userData, { recursive: true, mode: 0o700 })
  app.setPath('userData', userData)
  process.env.KVR_HOME = desktopLaunchKvrHomeDirectory(process.platform, userData, process.env)
  // Set by the terminal that this start came from; they would bind every child to that terminal's profile.
  delete process.env.KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH
  delete process.env.KVR_DESKTOP_DEFAULT_PROFILE
  await start(userData)
}

run().catch(async (cause) => {
  process.stderr.write(`kvr-plugin-desktop: fatal launcher failure: ${maskSecrets(stackOf(cause))}\n`)
  await app.exit(1)
})
