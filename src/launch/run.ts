import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { app } from 'desktop-webview'
import { inUserData } from '../common/user-data.ts'
import { desktopAppIdentity, desktopLaunchKvrHomeDirectory, desktopPlatformUserDataDirectory } from './app-identity.ts'

// The application lives on in the tray.
app.on('windowsClosed', () => undefined)
// It also lives on when whoever reads its output has gone: a closed terminal, or the end of a pipe.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined)

/** Chooses who this process is and where it keeps its state, then starts the desktop. */
export async function run(): Promise<void> {
  const identity = desktopAppIdentity(app.isPackaged, app.name)
  app.name = identity.productName
  const userData = desktopPlatformUserDataDirectory(process.platform, homedir(), app.path('appData'), identity)
  await mkdir(userData, { recursive: true, mode: 0o700 })
  app.setPath('userData', userData)
  app.setPath('crashDumps', inUserData(userData, 'crashDumps'))
  if (process.platform === 'win32') app.setPath('sessionData', inUserData(userData, 'sessionData'))
  process.env.KVR_HOME = desktopLaunchKvrHomeDirectory(process.platform, userData, process.env)
  // Set by the terminal that this start came from; they would bind every child to that terminal's profile.
  delete process.env.KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH
  delete process.env.KVR_DESKTOP_DEFAULT_PROFILE
  if (!(await app.requestSingleInstanceLock())) {
    // The instance that runs shows its window instead.
    app.quit()
    return
  }
  // The browser starts with the lock, and meanwhile the rest of the program is loaded.
  const { start } = await import('./start.ts')
  const { publishVelquarinHome } = await import('./published-home.ts')
  // Nobody waits for it: every open window may take its time to hear of a change.
  void publishVelquarinHome(process.platform, identity, process.env.KVR_HOME)
  await start(userData)
}
