import { rm } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { z } from 'zod'
import { lateLooks, lookWithin, MOST_LATE } from '../../common/late-looks.ts'
import { parseJson } from '../../common/records.ts'
import { readTextIfPresent } from '../../common/regular-file.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SiteOwnershipSession } from '../sign-in.ts'

const Note = z.object({ id: z.string(), accountId: z.string(), tenantId: z.string(), startedAt: z.number() })

/** A save whose end its user has not been told. */
export type BrokenOffSave = Pick<z.infer<typeof Note>, 'id' | 'startedAt'>

/**
 * Notes in the repository that a save has begun, for the case that the application or the sign-in ends before it does. The
 * answer forgets it.
 */
export async function noteSave(
  root: string,
  { accountId, tenantId }: SiteOwnershipSession,
  { id, startedAt }: BrokenOffSave,
): Promise<() => Promise<void>> {
  const file = fileOf(root)
  await writeFileAtomic(file, JSON.stringify({ id, accountId, tenantId, startedAt }), { mode: 0o600 })
  return () => rm(file, { force: true })
}

/** For so long the row of a site waits for a drive that may be gone. */
const PATIENCE_MS = 1_000

/** The last save of this account and organisation, if nobody knows how it went. */
export async function findBrokenOff(
  root: string,
  { accountId, tenantId }: SiteOwnershipSession,
): Promise<BrokenOffSave | undefined> {
  if (lateLooks() >= MOST_LATE) return undefined
  const text = await lookWithin(readTextIfPresent(fileOf(root)), PATIENCE_MS)
  const { data: note } = Note.safeParse(parseJson(text ?? ''))
  return note?.accountId === accountId && note.tenantId === tenantId ? note : undefined
}

/** What would be broken off, be it a merge or a first upload, for a user who is about to quit or to sign out. */
export async function describeSaves({ holds, registry }: LocalSitesService, locale: 'en' | 'zh'): Promise<string[]> {
  const saved = (await registry.read()).filter(({ root }) => holds.has('save', root))
  return saved.map(({ name }) =>
    locale === 'zh' ? `“${name}”正在保存到云端。` : `“${name}” is being saved to the cloud.`,
  )
}

function fileOf(root: string): string {
  return path.join(root, '.git', 'vlq-saving.json')
}
