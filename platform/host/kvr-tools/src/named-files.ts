import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { checked } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import type {} from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { filesBelow, foundFiles } from './found-files.ts'

/** As many as a menu shows at once. */
const MOST = 7
/** Whoever types does not wait for a whole disk. */
const LONGEST_MS = 1000
/** By folder how many files were looked at within that time. A busy moment later, what was found is found again. */
const mostSeen = new Map<string, number>()
/** Names that no text can hold. */
const UNNAMED = /["\p{Cc}]/u
/** Hidden files are left out, but not those that people have added to a message. */
const ADDED = '.velquarin/attachments/*/*'

interface Found {
  name: string
  distance: number
}

/** The remote `files`: finds files in the folder of a conversation by a part of their path, the closest first. */
export function offerFiles(ctx: Context): void {
  const find = checked(z.tuple([z.string(), z.string()]), async ({ signal }, sessionId, words) => {
    const session = await ctx.sessions.open(sessionId)
    const folder = await ctx.workingDirectory.ensure({ session }, signal)
    return folder === undefined ? [] : await filesNamed(await realpath(folder), words.toLowerCase(), signal)
  })
  ctx.effect(() => ctx.remotes.register('files', { find }), 'remote files')
}

async function filesNamed(folder: string, words: string, signal: AbortSignal): Promise<string[]> {
  // "Chapter 9" comes before "Chapter 10". The system takes its time to make this, so a start goes without it.
  const byNumber = new Intl.Collator(undefined, { numeric: true }).compare
  const byDistance = (left: Found, right: Found) => left.distance - right.distance || byNumber(left.name, right.name)
  const closest: Found[] = []
  const end = performance.now() + LONGEST_MS
  const least = mostSeen.get(folder) ?? 0
  let seen = 0
  for await (const place of placesOf(folder, words)) {
    signal.throwIfAborted()
    const name = place.replaceAll(path.sep, '/')
    if (!UNNAMED.test(name) && name.toLowerCase().includes(words)) {
      const found = { name, distance: distanceOf(name.toLowerCase(), words) }
      // All of them are too many to be sorted at each key.
      if (closest.length < MOST || byDistance(found, closest.at(-1)!) < 0) {
        closest.splice(MOST - 1, 1, found)
        closest.sort(byDistance)
      }
    }
    seen += 1
    if (seen >= least && performance.now() > end) break
  }
  mostSeen.set(folder, Math.max(seen, least))
  return closest.map(({ name }) => name)
}

async function* placesOf(folder: string, words: string): AsyncGenerator<string> {
  for await (const { name, isFile } of foundFiles(folder, words ? ADDED : `{${ADDED},*}`)) if (isFile) yield name
  if (words) yield* filesBelow(folder)
}

/** A file is known by the beginning of its name; among equals the one that lies less deep is meant. */
function distanceOf(name: string, words: string): number {
  const place = path.basename(name).indexOf(words)
  return (place < 0 ? 2 : Math.min(place, 1)) * 1000 + name.split('/').length
}
