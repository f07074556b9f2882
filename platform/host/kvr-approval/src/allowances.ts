import { checked } from '@kestrove-ai/kvr-api-remotes'
import { hiddenFiles, isWithin } from '@kestrove-ai/kvr-fs'
import type { Allowance } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'

const Listed = z.object({
  kind: z.enum(['run', 'read', 'change', 'site']),
  name: z.string(),
  folder: z.string().optional(),
})

/** What the user has allowed for whole conversations. Nothing of this is kept on disk: a new start asks again. */
export class Allowances {
  readonly #known = new Map<string, readonly Allowance[]>()
  readonly #listeners = new Set<(conversation: string) => void>()

  of(conversation: string): readonly Allowance[] {
    return this.#known.get(conversation) ?? []
  }

  add(conversation: string, allowance: Allowance): void {
    if (!this.cover(conversation, allowance)) this.#change(conversation, [...this.of(conversation), allowance])
  }

  takeBack(conversation: string, allowance: Allowance): void {
    this.#change(
      conversation,
      this.of(conversation).filter((known) => !isSame(known, allowance)),
    )
  }

  forget(conversation: string): void {
    this.#known.delete(conversation)
  }

  cover(conversation: string, wanted: Allowance | undefined): boolean {
    return wanted !== undefined && this.of(conversation).some((known) => covers(known, wanted))
  }

  /** The remote `allowances`: lets pages show them, and take them back. */
  offer(ctx: Context): void {
    const takeBack = checked(z.tuple([z.string(), Listed]), (_call, conversation, allowance) =>
      this.takeBack(conversation, allowance),
    )
    const list = (send: (data: unknown) => void, conversation: string) => {
      const tell = (changed: string) => changed === conversation && send(this.of(conversation))
      tell(conversation)
      this.#listeners.add(tell)
      return () => void this.#listeners.delete(tell)
    }
    ctx.effect(() => ctx.remotes.register('allowances', { takeBack }, { list }), 'remote allowances')
  }

  #change(conversation: string, allowances: readonly Allowance[]): void {
    this.#known.set(conversation, allowances)
    for (const tell of this.#listeners) tell(conversation)
  }
}

/** Whoever may change files may read them too. All of the home is given away without its hidden files. */
export function covers(known: Allowance, wanted: Allowance): boolean {
  if (known.kind === 'run' || known.kind === 'site') return isSame(known, wanted)
  const isKind = known.kind === wanted.kind || (known.kind === 'change' && wanted.kind === 'read')
  return isKind && isWithin(known.name, wanted.name) && !hiddenFiles(known.name)(wanted.name)
}

function isSame(one: Allowance, other: Allowance): boolean {
  return one.kind === other.kind && one.name === other.name && one.folder === other.folder
}
