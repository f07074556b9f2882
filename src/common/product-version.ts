import { readFileSync } from 'node:fs'
import { packageFile } from './package-paths.ts'

/** Read once: an update may replace the manifest under the running application. */
export const PRODUCT_VERSION = desktopProductVersion()

export function desktopProductVersion(): string {
  const version = readManifest()?.version
  if (typeof version !== 'string') throw new Error('kvr-plugin-desktop: package.json has no product version')
  return version
}

/** Whether this build for macOS is given out under the maker's own signature, which its updates need. */
export function desktopMacDeveloperIdDistribution(): boolean {
  return readManifest()?.kvrDesktopDistribution === 'mac-developer-id'
}

function readManifest(): Record<string, unknown> | null {
  return JSON.parse(readFileSync(packageFile('package.json'), 'utf8'))
}
