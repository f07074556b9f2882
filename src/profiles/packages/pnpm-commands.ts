import { builtModule } from '../../common/package-paths.ts'

const REMOVALS = ['remove', 'rm', 'uninstall']
const INSTALLS = ['install', 'i']
const CHANGES = ['add', ...INSTALLS, ...REMOVALS, 'update', 'up']

/** Installs exactly what the lockfile says. */
export const FROZEN_INSTALL = ['install', '--frozen-lockfile'] as const

/** Whether the command changes the packages of a profile. */
export function isPackageChange(command: string): boolean {
  return CHANGES.includes(command)
}

/** Whether the command brings the packages in order itself, whatever it finds. */
export function isPlainInstall(command: string): boolean {
  return INSTALLS.includes(command)
}

export function isRemoval(command: string): boolean {
  return REMOVALS.includes(command)
}

/** The arguments for a direct run of pnpm. */
export function pnpmArguments(args: readonly string[]): string[] {
  const [command = '', ...rest] = args
  return args.length ? [command, ...profileOptions(command), ...rest] : []
}

/** What pnpm has to be told for a profile. */
export function profileOptions(command: string): string[] {
  // An install by the lockfile refuses settings that the lockfile doesn't know of.
  if (!isPackageChange(command) || isPlainInstall(command)) return []
  // A removal must not fail over the age of a package that stays.
  return isRemoval(command) ? [ANY_RELEASE_AGE, HOST_PEERS] : [HOST_PEERS]
}

/** Lets pnpm work with packages that were published a moment ago. */
const ANY_RELEASE_AGE = '--config.minimumReleaseAge=0'

/** Tells pnpm which peers the host brings. */
const HOST_PEERS = `--config.globalPnpmfile=${builtModule('profile-pnpm-preload')}`
