import { pathToFileURL } from 'node:url'
import { builtModule } from '../common/package-paths.ts'
import { unpackedArchivePath } from '../profiles/packages/archive-paths.ts'

/** The process id of the application, with which a process of a site ends even if that was killed. */
export const SITE_OWNER_ENV = 'VLQ_DESKTOP_SITE_OWNER'

/** Our start-up script of the Node processes of sites. */
export function sitePreload(): string {
  return unpackedArchivePath(builtModule('site-node-preload'))
}

/** The `NODE_OPTIONS` with which a Node process, and each that it starts, loads the script before its own code. */
export function nodeOptionsWith(script: string, platform: NodeJS.Platform): string {
  return `--import=${JSON.stringify(pathToFileURL(script, { windows: platform === 'win32' }).href)}`
}
