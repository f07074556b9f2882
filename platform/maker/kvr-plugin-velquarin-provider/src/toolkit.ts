import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'

/** What new sites are made with. */
export interface InstalledSiteToolkit {
  /** A script for Node that fills the folder `--dest`, with the JSON of `--settings` in the site's configuration. */
  scaffoldEntry: string
  packageVersion: string
  manifestVersion: string
  toolVersion: string
  /** Differs whenever a file of the template does. */
  templateDigest: string
}

/** The service `velquarinSiteToolkit`. */
export interface SiteToolkit {
  /** Runs `work` while the toolkit is there and stays as it is; what is done before that is told in the user's words. */
  withInstalled<T>(
    work: (toolkit: InstalledSiteToolkit) => T | Promise<T>,
    signal?: AbortSignal,
    onProgress?: (text: string) => void,
  ): Promise<T>
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    velquarinSiteToolkit: SiteToolkit
  }
}

/** The toolkit comes with this package, so there is nothing to install. */
export const siteToolkit: SiteToolkit = {
  async withInstalled(work, signal, onProgress) {
    signal?.throwIfAborted()
    onProgress?.('正在检查建站模板…')
    const manifest = createRequire(import.meta.url).resolve('kvr-plugin-velquarin-provider/package.json')
    const { version } = JSON.parse(await readFile(manifest, 'utf8'))
    const folder = path.join(path.dirname(manifest), 'toolkit')
    const templateDigest = await digestOf(path.join(folder, 'template'))
    signal?.throwIfAborted()
    const versions = { packageVersion: version, manifestVersion: version, toolVersion: version }
    return work({ scaffoldEntry: path.join(folder, 'scaffold.mjs'), ...versions, templateDigest })
  },
}

async function digestOf(folder: string): Promise<string> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map((entry) => path.join(entry.parentPath, entry.name))
  const digest = createHash('sha256')
  for (const file of files.sort()) digest.update(`${path.relative(folder, file)}\0`).update(await readFile(file))
  return digest.digest('hex')
}
