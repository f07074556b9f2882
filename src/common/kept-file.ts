import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import type { z } from 'zod'
import { replacePrivateFile } from './private-file.ts'
import { parseJson } from './records.ts'
import { readTextIfPresent } from './regular-file.ts'

/** A small file in which the application remembers something, such as what its user has allowed. */
export class KeptFile<Value> {
  readonly #file: string
  readonly #schema: z.ZodType<Value>
  readonly #empty: Value

  constructor(file: string, schema: z.ZodType<Value>, empty: Value) {
    this.#file = file
    this.#schema = schema
    this.#empty = empty
  }

  /** Empty where nobody can read it: then the user is asked anew. */
  async read(): Promise<Value> {
    const text = (await readTextIfPresent(this.#file)) ?? ''
    return this.#schema.safeParse(parseJson(text)).data ?? this.#empty
  }

  async change(next: (known: Value) => Value | Promise<Value>): Promise<void> {
    await withFileLock(this.#file, async () => {
      await replacePrivateFile(this.#file, `${JSON.stringify(await next(await this.read()), null, 2)}\n`)
    })
  }
}
