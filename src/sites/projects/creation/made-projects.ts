import path from 'node:path'
import { z } from 'zod'
import { KeptFile } from '../../../common/kept-file.ts'
import { rootKeyOf } from '../../paths.ts'

/** The oldest are forgotten: they have long been complete. */
const MOST = 1000

/**
 * Which projects were made here. A folder says that of itself too, but anybody can write that into theirs, and what it
 * lacks is made by its own script.
 */
export class MadeProjects {
  readonly #roots: KeptFile<string[]>

  constructor(home: string) {
    this.#roots = new KeptFile(path.join(home, 'site-projects.json'), z.array(z.string()), [])
  }

  async add(root: string): Promise<void> {
    const key = rootKeyOf(root)
    await this.#roots.change((known) => [key, ...known.filter((other) => other !== key)].slice(0, MOST))
  }

  async has(root: string): Promise<boolean> {
    return (await this.#roots.read()).includes(rootKeyOf(root))
  }
}
