import { readFileSync } from 'node:fs'
import { appendFile, rm } from 'node:fs/promises'
import { crc32 } from 'node:zlib'
import { whenFree } from './move-over.ts'
import { writeFileAtomic } from './replace.ts'

/**
 * What is added to a file that may be large: one line each in a file beside it, so that one more costs the same however
 * much there is. The lines count until the file itself is replaced, whoever does that.
 */
export class AddedLines {
  readonly #file: string
  /** Tells the file's present content from all others. */
  #content = ''
  #hasBeginning = false
  #count = 0

  constructor(file: string) {
    this.#file = `${file}.added`
  }

  get count(): number {
    return this.#count
  }

  /** What was added to the file, which has this content. */
  read(content: string): unknown[] {
    this.#content = nameOf(content)
    const [first, ...lines] = linesOf(this.#file)
    this.#hasBeginning = Object(first).addedTo === this.#content
    this.#count = this.#hasBeginning ? lines.length : 0
    return this.#hasBeginning ? lines : []
  }

  /** The file has been replaced, and what was added is in its new content. */
  async begin(content: string): Promise<void> {
    this.#content = nameOf(content)
    this.#hasBeginning = false
    this.#count = 0
    await rm(this.#file, { force: true, maxRetries: 5 })
  }

  /** On the disk when it settles. */
  async add(values: readonly object[]): Promise<void> {
    // Each begins a line of its own: what a crash has left of the last one takes no other with it.
    const text = values.map((value) => `\n${JSON.stringify(value)}`).join('')
    if (this.#hasBeginning) await whenFree(() => appendFile(this.#file, text, { mode: 0o600, flush: true }))
    else await writeFileAtomic(this.#file, JSON.stringify({ addedTo: this.#content }) + text, { mode: 0o600 })
    this.#hasBeginning = true
    this.#count += values.length
  }
}

function nameOf(content: string): string {
  return `${content.length}-${crc32(content)}`
}

function linesOf(file: string): unknown[] {
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return []
  }
  return text.split('\n').flatMap((line) => {
    try {
      return [JSON.parse(line)]
    } catch {
      return []
    }
  })
}
