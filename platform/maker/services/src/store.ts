import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'

/** What the services remember: in memory, or as one file a table in a folder. */
export class Store {
  readonly folder: string | undefined
  readonly #tables = new Map<string, unknown>()

  constructor(folder?: string) {
    this.folder = folder
    if (folder) mkdirSync(folder, { recursive: true, mode: 0o700 })
  }

  /** The same object for each caller; `save` keeps what was changed in it. */
  table<T extends object>(name: string, initial: () => T): T {
    const known = this.#tables.get(name) ?? this.#read(name) ?? initial()
    this.#tables.set(name, known)
    return known as T
  }

  save(name: string): void {
    if (!this.folder) return
    const file = path.join(this.folder, `${name}.json`)
    writeFileSync(`${file}.new`, JSON.stringify(this.#tables.get(name), null, 2), { mode: 0o600 })
    renameSync(`${file}.new`, file)
  }

  #read(name: string): unknown {
    if (!this.folder) return undefined
    try {
      return JSON.parse(readFileSync(path.join(this.folder, `${name}.json`), 'utf8'))
    } catch (cause) {
      if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return undefined
      throw cause
    }
  }
}
