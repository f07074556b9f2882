const REMOVALS = ['remove', 'rm', 'uninstall']
const INSTALLS = ['install', 'i']
const CHANGES = ['add', ...INSTALLS, ...REMOVALS, 'update', 'up']

/** Installs exactly what the lockfile says. */
export const FROZEN_INSTALL = ['install', '--frozen-lockfile'] as const

/** Lets pnpm work with packages that were published a moment ago. */
export const ANY_RELEASE_AGE = '--config.minimumReleaseAge=0'

/** Whether the command changes the packages of a profile. */
export function isPackageChange(command: string): boolean {
  return CHANGES.includes(command)
}

/** Whether the command brings the packages in order itself, whatever it finds. */
export function isPlainInstall(command: string): boolean {
  return INSTALLS.includes(command)
}

/** A removal must not fail over the age of a package that stays. */
export function isRemoval(command: string): boolean {
  return REMOVALS.includes(command)
}

/** The arguments for a direct run of pnpm. */
export function pnpmArguments(args: readonly string[]): string[] {
  const [command = '', ...rest] = args
  return isRemoval(command) ? [command, ANY_RELEASE_AGE, ...rest] : [...args]
}
