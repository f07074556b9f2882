import { createHash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { z } from 'zod'
import { replacePrivateFile } from '../../common/private-file.ts'
import { parseJson } from '../../common/records.ts'
import { readTextIfPresent } from '../../common/regular-file.ts'
import { rootKeyOf } from '../paths.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SiteOwnershipSession } from '../sign-in.ts'

const Note = z.object({ id: z.string(), accountId: z.string(), tenantId: z.string(), startedAt: z.number() })

/** A save whose end its user has not been told. */
export type BrokenOffSave = Pick<z.infer<typeof Note>, 'id' | 'startedAt'>

interface Project {
  /** The folder of everything that is remembered of sites. */
  home: string
  root: string
}

/**
 * Notes that a save has begun, for the case that the application or the sign-in ends before it does. The answer forgets it.
 * The project's own folder may be shared with another computer, or on a drive that is gone when the note is looked for.
 */
export async function noteSave(
  project: Project,
  { accountId, tenantId }: SiteOwnershipSession,
  { id, startedAt }: BrokenOffSave,
): Promise<() => Promise<void>> {
  const file = fileOf(project)
  await replacePrivateFile(file, JSON.stringify({ id, accountId, tenantId, startedAt }))
  return () => rm(file, { force: true })
}

/** The last save of this account and organisation, if nobody knows how it went. */
export async function findBrokenOff(
  project: Project,
  { accountId, tenantId }: SiteOwnershipSession,
): Promise<BrokenOffSave | undefined> {
  const text = await readTextIfPresent(fileOf(project))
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

function fileOf({ home, root }: Project): string {
  const key = createHash('sha256').update(rootKeyOf(root)).digest('hex')
  return path.join(home, 'site-saves', `${key}.json`)
}
