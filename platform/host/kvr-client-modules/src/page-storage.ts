import { readFileSync } from 'node:fs'
import path from 'node:path'
import { checked } from '@kestrove-ai/kvr-api-remotes'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type {} from '@kestrove-ai/kvr-connection'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type {} from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { setAside } from 'durable-files'
import { z } from 'zod'

const Entry = z.tuple([z.number(), z.string()])

/** What pages keep in the browser by name, each with the time of its last change. */
type Entries = Record<string, z.infer<typeof Entry>>

/** Plugins choose their names and write their entries, so one that makes no sense is left out alone. */
const Entries = z
  .record(z.string(), z.unknown())
  .transform((entries) =>
    Object.fromEntries(
      Object.entries(entries).filter((entry): entry is [string, Entries[string]] => Entry.safeParse(entry[1]).success),
    ),
  )

declare global {
  var __KVR_PAGE_STORAGE__: Entries | undefined
}

export const name = 'page-storage'
export const inject = ['remotes']

/** Browsers keep a page's storage by its port, which may be another one next time. The host has a copy for that. */
export function apply(ctx: Context): void {
  const file = path.join(resolveKvrHome(), 'page-storage.json')
  const kept = readEntries(file)
  let writing = Promise.resolve()
  let next: Promise<void> | undefined

  /** Whoever comes while the file is being written shares the next write: a page may say a lot at once. */
  const write = () => {
    next ??= writing
      .catch(() => undefined)
      .then(() => {
        next = undefined
        writing = writeFileAtomic(file, JSON.stringify(kept), { mode: 0o600, dirMode: 0o700 })
        return writing
      })
    return next
  }

  ctx.on('webserver/index-inject', (rows) => {
    rows.push(
      { kind: 'global', name: '__KVR_PAGE_STORAGE__', value: kept },
      { kind: 'script', placement: 'head', text: `(${restoreStorage})()` },
    )
  })
  const keep = (entries: Entries) => {
    for (const [entry, [time, text]] of Object.entries(entries))
      if (time > (kept[entry]?.[0] ?? 0)) kept[entry] = [time, text]
    return write()
  }
  ctx.effect(
    () => ctx.remotes.register('pageStorage', { keep: checked(z.tuple([Entries]), (_call, entries) => keep(entries)) }),
    'page storage: remote',
  )
}

function readEntries(file: string): Entries {
  try {
    return Entries.parse(JSON.parse(readFileSync(file, 'utf8')))
  } catch (error) {
    // What is there but says nothing to a page is replaced by what the next one keeps.
    if (!(error as NodeJS.ErrnoException).code) setAside(file)
    return {}
  }
}

/** Runs in the page before anything else reads its storage, and takes what is newer than there. */
function restoreStorage(): void {
  const times = JSON.parse(localStorage.getItem('kvr.times') ?? '{}')
  for (const [name, [time, text]] of Object.entries(globalThis.__KVR_PAGE_STORAGE__ ?? {})) {
    if (times[name] >= time) continue
    try {
      localStorage.setItem(name, text)
      times[name] = time
    } catch {
      // There is no room for this one; the others may fit.
    }
  }
  localStorage.setItem('kvr.times', JSON.stringify(times))
}
