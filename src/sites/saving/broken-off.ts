import { hash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { z } from 'zod'
import { replacePrivateFile } from '../../common/private-file.ts'
import { parseJson } from '../../common/records.ts'
import { readTextIfPresent } from '../../common/regular-file.ts'
import { rootKeyOf } from '../paths.ts'
import type { LocalSitesService } from '../projects/local-sites.ts'
import type { SiteOwnershipSession } from '../sign-in.ts'

const Save = z.object({ id: z.string(), startedAt: z.number() })

/** A save whose end its user has not been told. */
export type BrokenOffSave = z.infer<typeof Save>

const Merge = z.object({
  /** The conversation of the agent that was asked for it. */
  sessionId: z.string(),
  /** What is merged, as Git notes it. */
  merged: z.string(),
})

type Merge = z.infer<typeof Merge>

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
  session: SiteOwnershipSession,
  { id, startedAt }: BrokenOffSave,
): Promise<() => Promise<void>> {
  const file = fileOf(project, 'site-saves')
  await write(file, session, { id, startedAt })
  return () => rm(file, { force: true })
}

/** The last save of this account and organisation, if nobody knows how it went. */
export async function findBrokenOff(
  project: Project,
  session: SiteOwnershipSession,
): Promise<BrokenOffSave | undefined> {
  return await read(fileOf(project, 'site-saves'), session, Save)
}

/** Notes where an agent merges. It may ask its user something, who answers days later. */
export async function noteMerge(project: Project, session: SiteOwnershipSession, merge: Merge): Promise<void> {
  await write(fileOf(project, 'site-merges'), session, merge)
}

export async function findMerge(project: Project, session: SiteOwnershipSession): Promise<Merge | undefined> {
  return await read(fileOf(project, 'site-merges'), session, Merge)
}

/** What would be broken off, be it a merge or a first upload, for a user who is about to quit or to sign out. */
export async function describeSaves({ holds, registry }: LocalSitesService, locale: 'en' | 'zh'): Promise<string[]> {
  const saved = (await registry.read()).filter(({ root }) => holds.has('save', root))
  return saved.map(({ name }) =>
    locale === 'zh' ? `“${name}”正在保存到云端。` : `“${name}” is being saved to the cloud.`,
  )
}

const Owner = z.object({ accountId: z.string(), tenantId: z.string() })

async function write(file: string, { accountId, tenantId }: SiteOwnershipSession, note: object): Promise<void> {
  await replacePrivateFile(file, JSON.stringify({ ...note, accountId, tenantId }))
}

/** Nothing for another account or organisation. */
async function read<Note>(
  file: string,
  session: SiteOwnershipSession,
  Note: z.ZodType<Note>,
): Promise<Note | undefined> {
  const text = parseJson((await readTextIfPresent(file)) ?? '')
  const { data: owner } = Owner.safeParse(text)
  if (owner?.accountId !== session.accountId || owner.tenantId !== session.tenantId) return undefined
  return Note.safeParse(text).data
}

function fileOf({ home, root }: Project, folder: string): string {
  const key = hash('sha256', rootKeyOf(root))
  return path.join(home, folder, `${key}.json`)
}
