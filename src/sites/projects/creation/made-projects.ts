import path from 'node:path'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { replacePrivateFile } from '../../../common/private-file.ts'
import { isTextList, parseJson } from '../../../common/records.ts'
import { readTextIfPresent } from '../../../common/regular-file.ts'
import { rootKeyOf } from '../../paths.ts'

/** The oldest are forgotten: they have long been complete. */
const MOST = 1000

/**
 * Which projects were made here. A folder says that of itself too, but anybody can write that into theirs, and what it
 * lacks is made by its own script.
 */
export class MadeProjects {
  readonly #file: string

  constructor(home: string) {
    this.#file = path.join(home, 'site-projects.json')
  }

  async add(root: string): Promise<void> {
    await withFileLock(this.#file, async () => {
      const others = (await this.#read()).filter((known) => known !== rootKeyOf(root))
      await replacePrivateFile(this.#file, `${JSON.stringify([rootKeyOf(root), ...others].slice(0, MOST))}\n`)
    })
  }

  async has(root: string): Promise<boolean> {
    return (await this.#read()).includes(rootKeyOf(root))
  }

  async #read(): Promise<string[]> {
    const known = parseJson((await readTextIfPresent(this.#file)) ?? '')
    return isTextList(known) ? known : []
  }
}
