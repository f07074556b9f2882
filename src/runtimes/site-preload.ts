import { pathToFileURL } from 'node:url'
import { builtModule } from '../common/package-paths.ts'
import { unpackedArchivePath } from '../profiles/packages/archive-paths.ts'

/** The `NODE_OPTIONS` with which every Node process of a site loads our start-up script before its own code. */
export function siteNodeOptions(platform: NodeJS.Platform = process.platform): string {
  const script = unpackedArchivePath(builtModule('site-node-preload'))
  return `--import=${JSON.stringify(pathToFileURL(script, { windows: platform === 'win32' }).href)}`
}
