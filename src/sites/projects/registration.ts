import { LocalSiteRemovalError } from '../errors.ts'
import { rootKeyOf, sameLocalSiteProjectRoot } from '../paths.ts'
import { recoverProject } from './creation/steps.ts'
import { inspect, type LocalSiteIssue } from './inspection.ts'
import type { LocalSitesState } from './local-sites-state.ts'
import { createSetupOffer, type SiteSetupOffer } from './packages.ts'
import { mutateRegistry, persist, readPersistedSites } from './registry.ts'
import { decorate, type LocalSiteView } from './views.ts'

export interface LocalSiteAddition {
  issues: LocalSiteIssue[]
  /** Only without issues. */
  site?: LocalSiteView
  /** How the issues can be mended. */
  setup?: SiteSetupOffer
}

export async function addSite(state: LocalSitesState, root: string): Promise<LocalSiteAddition> {
  const generation = state.registrationGeneration
  const inspection = await inspect(root)
  const { canonicalRoot = root, issues, site } = inspection
  const assertNotRemoved = () => {
    if ((state.removedRootGenerations.get(rootKeyOf(canonicalRoot)) ?? 0) <= generation) return
    throw new LocalSiteRemovalError('项目已移除，请重新添加本地项目。')
  }
  assertNotRemoved()
  if (!site) {
    const setup = createSetupOffer(state, inspection)
    return setup ? { issues, setup } : { issues }
  }
  await recoverProject(state, site.root)
  return { issues, site: decorate(state, await persist(state, site, assertNotRemoved)) }
}

/** Forgets the site, with its files left alone, and answers the others. */
export async function removeSite(state: LocalSitesState, id: string): Promise<LocalSiteView[]> {
  if (state.editorUpdateSiteIds.has(id)) throw new LocalSiteRemovalError()
  const pending = state.pendingRemovals.get(id)
  if (pending) return await pending
  const removal = removeOwned(state, id, 'local-registration').finally(() => state.pendingRemovals.delete(id))
  state.pendingRemovals.set(id, removal)
  return await removal
}

/** A "missing-clone" is about to be cloned anew, so its root stays open. */
export async function removeOwned(
  state: LocalSitesState,
  id: string,
  reason: 'local-registration' | 'missing-clone',
): Promise<LocalSiteView[]> {
  const site = (await readPersistedSites(state)).find((candidate) => candidate.id === id)
  const key = site && reason === 'local-registration' ? rootKeyOf(site.root) : undefined
  const isCloned = key !== undefined && (state.pendingCloneTargets.has(key) || state.uncertainGitRoots.has(key))
  if (site && (isCloned || state.isEditorUpdating(site.root))) throw new LocalSiteRemovalError()

  if (key !== undefined) closeRoot(state, key)
  const start = reason === 'local-registration' ? state.cancelPendingStart(id) : undefined
  state.invalidateProbes(id)
  try {
    if (site || start) {
      await state.processManager()?.stop(id)
      await start?.catch(() => undefined)
      state.processManager()?.forget(id)
    }
    return await mutateRegistry(state, async (sites, write) => {
      const row = sites.find((candidate) => candidate.id === id)
      if (row && !(site && sameLocalSiteProjectRoot(site.root, row.root))) {
        throw new LocalSiteRemovalError('项目目录已变化，请刷新列表后重新移除。')
      }
      const others = sites.filter((candidate) => candidate !== row)
      if (row) await write(others)
      return others.map((other) => decorate(state, other))
    })
  } finally {
    if (key !== undefined) {
      countRemoval(state, key)
      state.removingRoots.delete(key)
    }
    state.invalidateProbes(id)
  }
}

/** Nothing that was begun for the project before may register it again. */
function closeRoot(state: LocalSitesState, key: string): void {
  state.removingRoots.add(key)
  countRemoval(state, key)
  for (const offers of [state.setupOffers, state.dependencyOffers]) {
    for (const [token, { root }] of offers) if (rootKeyOf(root) === key) offers.delete(token)
  }
}

function countRemoval(state: LocalSitesState, key: string): void {
  state.registrationGeneration += 1
  state.removedRootGenerations.set(key, state.registrationGeneration)
}
