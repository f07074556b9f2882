import { readFileSync } from 'node:fs'
import { packageFile } from './package-paths.ts'

export function desktopProductVersion(): string {
  const manifest: unknown = JSON.parse(readFileSync(packageFile('package.json'), 'utf8'))
  const version = (manifest as { version?: unknown } | null)?.version
  if (typeof version !== 'string') throw new Error('kvr-plugin-desktop: package.json has no product version')
  return version
}
