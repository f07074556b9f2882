/*
 * Checks what the desktop pnpm service is built on, before any command can use it. Validation goes
 * from the profile name through the market flag and the paths to the version and generation id,
 * and throws at the first value that fails. It returns and changes nothing, so the caller goes on
 * with the same object. The path check is exported because commands apply it to their invoking
 * directory too.
 */
import { RUNTIME_NAME } from 'desktop-webview/constants'
import { isAbsolutePath } from '../common/absolute-path.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'

/** What the launcher hands over to the services that run pnpm or `kvr` for the profile of this start. */
export interface DesktopPnpmBootstrap {
  activeProfileName: string
  /** True while the market that installs through its own boundary is in use. */
  externalMarketInstallEnabled: boolean
  activeProfileDir: string
  homeDir: string
  appExecutable: string
  pnpmBinPath: string
  nodeBinDir: string
  nodeShimPath: string
  clearEnvironmentPath: string
  kvrBootstrapPath: string
  /** The log of protected plugin installs, in the user data. */
  installRecoveryStatePath: string
  runtimeVersion: string
  generationId: string
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopPnpmBootstrap: DesktopPnpmBootstrap
  }
}

/**
 * These keys decide which fields are tested as paths, and the labels end up in the error messages.
 * A path added to the interface stays untested until it is listed here.
 */
const PATHS = {
  activeProfileDir: 'active profile directory',
  homeDir: 'Vantrel home',
  appExecutable: 'application executable',
  pnpmBinPath: 'pnpm entry',
  nodeBinDir: 'Node command directory',
  nodeShimPath: 'Node command',
  clearEnvironmentPath: 'environment preloader',
  kvrBootstrapPath: 'KVR bootstrap',
  installRecoveryStatePath: 'install recovery state',
} as const

export function validateBootstrap(bootstrap: DesktopPnpmBootstrap): void {
  const { runtimeVersion, generationId } = bootstrap
  assertDesktopProfileName(bootstrap.activeProfileName)
  if (typeof bootstrap.externalMarketInstallEnabled !== 'boolean') {
    throw new Error('kvr-plugin-desktop: external Market install capability must be a boolean')
  }
  for (const [field, label] of Object.entries(PATHS)) assertAbsolutePath(bootstrap[field as keyof typeof PATHS], label)
  if (!runtimeVersion || runtimeVersion.includes('\0')) {
    throw new Error(`kvr-plugin-desktop: desktop pnpm ${RUNTIME_NAME} version must not be empty or contain NUL`)
  }
  // At least eight characters: 1234567 is refused here, while 12345678 passes.
  if (generationId.length < 8 || generationId.includes('\0')) {
    throw new Error('kvr-plugin-desktop: desktop pnpm generation id is invalid')
  }
}

export function assertAbsolutePath(value: string, label: string): void {
  if (!isAbsolutePath(value)) {
    throw new Error(`kvr-plugin-desktop: desktop pnpm ${label} must be an absolute path without NUL`)
  }
}
