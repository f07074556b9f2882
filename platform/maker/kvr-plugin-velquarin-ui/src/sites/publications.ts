import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { SITE_PUBLISH_CONFIG_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { askRepository, type LocalSite, listCloudSites } from './sites-api.ts'

/** "US" is the one for visitors abroad. */
export type PublishTarget = 'CN' | 'US'

export interface Publication {
  state: 'accepted' | 'queued' | 'building' | 'succeeded' | 'failed' | 'aborted' | 'unknown'
  /** In the host's words. */
  message: string
}

/** What the user has to decide before a site is published. */
export type PublishQuestion =
  | { status: 'publish-choice'; message: string }
  | { status: 'publish-check'; check: { issues: PublishIssue[]; confirmation: string } }

interface PublishIssue {
  id: string
  severity: 'error' | 'warning'
  title: string
  message: string
}

/** How the last publications stand, by `keyOf`. They are followed to their end, whatever the user looks at. */
export const publications = createSnapshotStore<Readonly<Record<string, Publication>>>({})

export function keyOf(root: string, target: PublishTarget): string {
  return `${target} ${root}`
}

export function isUnderWay({ state }: Publication): boolean {
  return state === 'accepted' || state === 'queued' || state === 'building'
}

/** Answers what is to be decided first; the decision comes along with the next wish. */
export async function publish(
  root: string,
  target: PublishTarget,
  decision: { source?: 'cloud'; confirmation?: string } = {},
): Promise<PublishQuestion | undefined> {
  const wish = { action: 'publish', root, target, ...decision }
  const answer = await askRepository<PublishQuestion | { status: 'published'; task: Publication }>(wish)
  if (answer.status !== 'published') return answer
  keep(root, target, answer.task)
  return undefined
}

/** `retry` looks anew at one whose end is not known. */
export async function lookAt(root: string, target: PublishTarget, retry = false): Promise<void> {
  const { task } = await askRepository<{ task: Publication | null }>({ action: 'publish-status', root, target, retry })
  if (task) keep(root, target, task)
  else forget(root, target)
}

const remembered = new Set<string>()
const BEING_BUILT = /^(?:queued|pending|building|running|in_progress)$/i

/** Finds what an earlier run of the application has begun to publish. One question to the cloud tells of all sites. */
export async function rememberPublications(sites: readonly LocalSite[]): Promise<void> {
  const asked = sites.filter(({ root, git }) => git?.access === 'current' && !remembered.has(root))
  if (!asked.length) return
  for (const { root } of asked) remembered.add(root)
  const cloudSites = await listCloudSites()
  for (const { root, git } of asked) {
    const { cnStatus, usStatus } = cloudSites.find(({ siteId }) => siteId === git?.owner?.siteId) ?? {}
    if (BEING_BUILT.test(cnStatus ?? '')) await lookAt(root, 'CN')
    if (BEING_BUILT.test(usStatus ?? '')) await lookAt(root, 'US')
  }
}

/** Where visitors find what is published. */
export async function readAddresses(root: string): Promise<Partial<Record<PublishTarget, string | null>>> {
  type Addresses = Record<'cnPreviewUrl' | 'usPreviewUrl', string | null | undefined>
  const { repo } = await askRepository<{ repo?: Addresses }>({ action: 'status', root })
  return { CN: repo?.cnPreviewUrl, US: repo?.usPreviewUrl }
}

/** With the version that a new domain has to name. */
export async function readDomain(root: string): Promise<{ domain: string; version: string }> {
  return await askRepository({ action: 'read', root }, SITE_PUBLISH_CONFIG_ROUTE)
}

export async function saveDomain(root: string, domain: string, version: string): Promise<void> {
  await askRepository({ action: 'save', root, domain, version }, SITE_PUBLISH_CONFIG_ROUTE)
}

/** The host looks no more often than every five seconds. */
const LOOK_MS = 5200
const watches = new Map<string, ReturnType<typeof setTimeout>>()

function keep(root: string, target: PublishTarget, publication: Publication): void {
  const key = keyOf(root, target)
  publications.set({ ...publications.getSnapshot(), [key]: publication })
  clearTimeout(watches.get(key))
  watches.delete(key)
  if (isUnderWay(publication)) watch(root, target)
}

function watch(root: string, target: PublishTarget): void {
  const look = () => lookAt(root, target).catch(() => watch(root, target))
  watches.set(keyOf(root, target), setTimeout(look, LOOK_MS))
}

function forget(root: string, target: PublishTarget): void {
  const { [keyOf(root, target)]: _gone, ...others } = publications.getSnapshot()
  publications.set(others)
}
