import path from 'node:path'
import { packagedDependencyPath, unpackedArchivePath } from '../profiles/packages/archive-paths.ts'

/** Tells children where the shipped office engine is. Linux has none, and what a parent said never stays. */
export function publishDesktopOfficeEngine(
  moduleUrl: string | URL,
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
): void {
  delete environment.VLQ_OFFICE_ENGINE_ROOT
  if (platform !== 'win32' && platform !== 'darwin') return
  try {
    const manifest = packagedDependencyPath(moduleUrl, `@kestrove-ai/libreoffice-kit-${platform}-${arch}/package.json`)
    environment.VLQ_OFFICE_ENGINE_ROOT = path.dirname(unpackedArchivePath(manifest))
  } catch {
    // This build ships none.
  }
}
