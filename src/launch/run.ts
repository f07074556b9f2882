import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
// Not the whole runtime: the browser must be on its way before anything else is loaded.
import { app } from 'desktop-webview/app'
import { stackOf } from '../common/message-of.ts'
import { inUserData } from '../common/user-data.ts'
import { folderLaunchPaths, initialFolderLaunch } from '../folders/folder-launch.ts'
import { DesktopFolderOpenQueue } from '../folders/folder-open-queue.ts'
import { installNativeFolderOpen } from '../folders/native-folder-open.ts'
import { desktopAppIdentity, desktopLaunchKvrHomeDirectory, desktopPlatformUserDataDirectory } from './app-identity.ts'
import { takesOverFiles } from './foreign-files.ts'

// The application lives on in the tray.
app.on('windowsClosed', () => undefined)
// It also lives on when the reader of its output has gone: a terminal that was closed, or a pipe's other end.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined)

/** Chooses who this process is and where it keeps its state, then starts the desktop. */
export async function run(): Promise<void> {
  // The terminal that it was started from may show a folder that is gone.
  try {
    process.cwd()
  } catch {
    process.chdir(homedir())
  }
  if (app.arguments.includes('--verify-recovery-ui')) {
    const { verifyRecoveryUi } = await import('./self-checks/recovery-ui-smoke.ts')
    return await exitAfter(verifyRecoveryUi)
  }
  const identity = desktopAppIdentity(app.isPackaged, app.name)
  app.name = identity.productName
  const userData = desktopPlatformUserDataDirectory(process.platform, homedir(), app.path('appData'), identity)
  if (takesOverFiles(userData)) {
    const reason = `the files in ${userData} would no longer belong to their user`
    process.stderr.write(`${app.name} can't start with sudo here: ${reason}. Start it without sudo.\n`)
    return await app.exit(1)
  }
  app.setPath('userData', userData)
  app.setPath('crashDumps', inUserData(userData, 'crashDumps'))
  if (app.arguments.includes('--export-diagnostics')) return await printDiagnostics()
  if (process.platform === 'win32') app.setPath('sessionData', inUserData(userData, 'sessionData'))
  // Programs that start in other folders must find the same one.
  process.env.KVR_HOME = path.resolve(desktopLaunchKvrHomeDirectory(process.platform, userData, process.env))
  // The host closes it to the tools of agents.
  process.env.KVR_APPLICATION_DATA = userData
  // Every command of a site names these, and a warning that always comes says nothing.
  const programs = (['runtimeCommands', 'hostCommands', 'siteRuntime'] as const).map((name) =>
    inUserData(userData, name),
  )
  process.env.KVR_APPLICATION_PROGRAMS = programs.join(path.delimiter)
  // Set by the terminal that this start came from; they would bind every child to that terminal's profile.
  delete process.env.KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH
  delete process.env.KVR_DESKTOP_DEFAULT_PROFILE
  // Programs that only show the window, or bring a folder, are started far more often.
  if (app.arguments.some((word) => word === 'plugin' || word.startsWith('-'))) {
    const { answerCommandLine } = await import('./command-line.ts')
    const exitCode = await answerCommandLine(userData)
    if (exitCode !== undefined) return void (await app.exit(exitCode))
  }
  const { queue: folderOpen, folderPaths } = launchedFolders()
  const second: SecondStart = { folderPaths, hasDisplay: app.hasDisplay, builtAt: builtAt() }
  if (!(await app.requestSingleInstanceLock(second))) {
    process.stdout.write(`${app.name} is running already, and shows its window as soon as it can.\n`)
    const outdated = (await import('./records/run-tracking.ts')).outdatedRun(userData)
    if (outdated) {
      process.stdout.write(`It was updated since it started: end it (process ${outdated.pid}), then start it again.\n`)
    }
    app.quit()
    return
  }
  folderOpen.enqueue(folderPaths)
  // The browser starts with the lock, and meanwhile the rest of the program is loaded.
  const { start } = await import('./start.ts')
  const { publishVelquarinHome } = await import('../system/published-home.ts')
  // The start does not wait for it: every open window may take its time to hear of a change.
  void publishVelquarinHome(process.platform, identity, process.env.KVR_HOME)
  await start(userData, folderOpen)
}

/** What a start tells the application that runs already. */
export interface SecondStart {
  folderPaths: readonly string[]
  hasDisplay: boolean
  /** In milliseconds since the epoch. */
  builtAt: number
}

/** Every new file of a build or a release changes the folder. */
function builtAt(): number {
  try {
    return statSync(path.dirname(process.argv[1]!)).mtimeMs
  } catch {
    return 0
  }
}

/** Folders to open: those that this start was called with, and a queue for all that the system hands over. */
function launchedFolders() {
  const { platform } = process
  const { arguments: argv, isDefaultApp: defaultApp } = app
  const queue = new DesktopFolderOpenQueue(platform)
  app.once('willQuit', installNativeFolderOpen(app, queue, platform, defaultApp))
  const entryPaths = argv.slice(0, defaultApp ? 2 : 1)
  const declared = initialFolderLaunch(app).paths
  return {
    queue,
    folderPaths: folderLaunchPaths({ argv, cwd: process.cwd(), defaultApp, platform, declared, entryPaths }),
  }
}

/** For what is called in place of a start. */
async function exitAfter(work: () => Promise<void>): Promise<void> {
  try {
    await work()
  } catch (error) {
    process.stderr.write(`${error}\n`)
    await app.exit(1)
  }
  await app.exit(0)
}

/** In place of a start, and beside one that runs: nothing of the application is touched for it. */
async function printDiagnostics(): Promise<void> {
  const end = (stream: NodeJS.WriteStream, text: string, code: number) =>
    new Promise((resolve) => stream.write(text, resolve)).then(() => app.exit(code))
  try {
    const { exportDiagnostics } = await import('../window/diagnostics-export.ts')
    await end(process.stdout, `${await exportDiagnostics()}\n`, 0)
  } catch (error) {
    await end(process.stderr, `kvr-plugin-desktop: failed to export diagnostics: ${stackOf(error)}\n`, 1)
  }
}
