import { readFileSync } from 'node:fs'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { setAside } from 'durable-files'
import { z } from 'zod'

const text = z.string()
const Skill = z.object({
  name: text,
  description: text,
  /** The name by which the host's skill tool knows it. */
  skillName: text.optional(),
  /** Its steps, when it is none of the host's. */
  content: text.optional(),
})
const Bot = z.object({
  id: text,
  name: text,
  description: text,
  instructions: text,
  memories: z.array(text),
  skills: z.array(Skill),
  icon: z.object({ shape: text, color: text }),
  template: z.object({ id: text, version: z.int() }),
  /** What the user can ask of it to get it ready. */
  setup: z.array(z.object({ label: text, prompt: text })).optional(),
  /** What a market has to give with it: ids of skills and packages. */
  capabilities: z.array(text).optional(),
  /** As what an account has put it into the market. */
  published: z.object({ ownerKey: text, id: text }).optional(),
  /** Its conversation, from the first time that it is needed. */
  sessionId: text.optional(),
})

/** A named agent with instructions, a memory and an icon of its own. */
export type Bot = z.infer<typeof Bot>

/** The user's bots as one file, which other hosts of the same home change too. */
export class BotsFile {
  readonly #file: string
  readonly #listeners = new Set<() => void>()
  #bots: readonly Bot[]

  constructor(file: string) {
    this.#file = file
    this.#bots = this.#read()
  }

  list(): readonly Bot[] {
    return this.#bots
  }

  /** `work` changes the list in place. */
  async change(work: (bots: Bot[]) => void): Promise<void> {
    await withFileLock(this.#file, async () => {
      const bots = this.#read()
      work(bots)
      const content = `${JSON.stringify({ version: 1, bots }, null, 2)}\n`
      await writeFileAtomic(this.#file, content, { mode: 0o600, dirMode: 0o700 })
      this.#bots = bots
    })
    for (const listener of this.#listeners) listener()
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #read(): Bot[] {
    let content: string
    try {
      content = readFileSync(this.#file, 'utf8')
    } catch (cause) {
      if ((cause as NodeJS.ErrnoException).code === 'ENOENT') return []
      throw cause
    }
    const entries = entriesOf(content)
    const bots = entries?.flatMap((entry) => Bot.safeParse(entry).data ?? []) ?? []
    // What can be read counts, and the next change writes only that.
    if (bots.length !== entries?.length) setAside(this.#file)
    return bots
  }
}

function entriesOf(content: string): unknown[] | undefined {
  try {
    return z.object({ bots: z.array(z.unknown()) }).safeParse(JSON.parse(content)).data?.bots
  } catch {
    return undefined
  }
}
