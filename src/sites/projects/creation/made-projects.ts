import path from 'node:path'
import { z } from 'zod'
import { KeptFile } from '../../../common/kept-file.ts'
import { folderIdentity } from '../../git/folder-identity.ts'

/** The oldest are forgotten: they have long been complete. */
const MOST = 1000

/**
 * Which projects were made here. A folder says that of itself too, but anybody can write that into theirs, and what it
 * lacks is made by its own script. So another one that takes its place is not taken for it.
 */
export class MadeProjects {
  readonly #folders: KeptFile<string[]>

  constructor(home: string) {
    this.#folders = new KeptFile(path.join(home, 'site-projects.json'), z.array(z.string()), [])
  }

  async add(root: string): Promise<void> {
    const folder = await folderIdentity(root)
    await this.#folders.change((known) => [folder, ...known.filter((other) => other !== folder)].slice(0, MOST))
  }

  async has(root: string): Promise<boolean> {
    return (await this.#folders.read()).includes(await folderIdentity(root))
  }
}
