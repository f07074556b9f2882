import path from 'node:path'

/** Everything that the application keeps in its user-data folder, files and folders. */
const NAMES = {
  profileSelection: 'profile-selection/state.json',
  marketChoice: 'desktop-market/state.json',
  /** Which bundles the user has switched off. */
  pluginManagement: 'plugin-management/state.json',
  /** Which bundles a recovery has switched off. */
  startupRecovery: 'startup-recovery/state.json',
  /** What the next start has to ask the user about. */
  failedStart: 'startup-recovery/failed-start.json',
  installRecovery: 'plugin-install-recovery/state.json',
  healthSnapshots: 'health-snapshots',
  lifecycleEvents: 'lifecycle-events/startup.jsonl',
  logs: 'logs',
  crashDumps: 'Crashpad',
  /** The browser's own, on Windows. */
  sessionData: 'session-data',
  exceptionReports: 'exception-reports',
  crashEvidence: 'crash-evidence/active-run.json',
  windowInteraction: 'window-interaction',
  /** What the user may hand to support. */
  diagnosticArchives: 'diagnostics',
  runtimeCommands: 'runtime-commands',
  /** One folder for each profile. */
  hostCommands: 'host-commands',
  siteRuntime: 'site-runtime',
  terminals: 'cli',
} as const

export type UserDataName = keyof typeof NAMES

export function inUserData(userData: string, name: UserDataName): string {
  return path.join(userData, NAMES[name])
}

/** The user-data folder in which this path has that name, if it ends as it should. */
export function userDataOf(file: string, name: UserDataName): string | undefined {
  const userData = path.join(file, ...NAMES[name].split('/').map(() => '..'))
  return inUserData(userData, name) === path.normalize(file) ? userData : undefined
}

export const DESKTOP_KVR_HOME_DIR_NAME = 'kvr-home'

/** The user data that a home of the host lies in, unless the user has put it elsewhere. */
export function userDataOfHome(home: string): string | undefined {
  const place = path.resolve(home)
  return path.basename(place) === DESKTOP_KVR_HOME_DIR_NAME ? path.dirname(place) : undefined
}
