/*
 * Runs the preflight on a real folder with a stubbed host, and checks which sites get a permit and
 * how long a permit admits. `entryOf` builds a site that passes; the table tests then change its
 * clock, owner, host methods or files and look at what `prepare` or `accept` answers. The clock
 * stands still until a test moves it, so nothing here waits for time to pass.
 */
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { LocalSiteGitOutputLimitError, LocalSiteGitWorkflowError } from '../errors.ts'
import type { LocalSite } from '../site.ts'
import { type SiteEntryHost, SiteEntryPreflight } from './entry.ts'
import { SiteEditorUpdateChecker } from './newer-version.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite } from './test-editor.ts'
import { EDITOR_PACKAGE } from './version.ts'

function entryOf(latest = '1.0.0') {
  const root = testFolder(editorSite('npm'))
  const git = { remoteUrl: '', branch: 'main', provider: 'gitea' as const }
  const site: LocalSite = { id: 'site', name: 'site', root, port: 1, url: '', addedAt: '', git }
  // The host and the clock read this object at each call, so a test can change it after the
  // preflight was built, or between `prepare` and `accept`.
  const state = { now: 0, owner: 'me' as string | undefined, isBusy: false }
  const sites: SiteEntryHost = {
    siteEntryOwner: () => state.owner,
    isEditorUpdating: () => state.isBusy,
    assertGitWorkflow: async () => undefined,
    setupOfferForSite: async () => undefined,
    dependenciesPending: async () => false,
    offerEditorUpdate: async (_root, update) => ({ ...update, blockedReason: 'no' }),
  }
  // Stands in for the registry request. With the default `1.0.0` there is nothing newer and the
  // site is `ready`; with `1.1.0` an update is offered.
  const checker = new SiteEditorUpdateChecker(async () => Response.json({ name: EDITOR_PACKAGE, version: latest }))
  const preflight = new SiteEntryPreflight(sites, checker, () => state.now)
  return { root, site, state, sites, preflight }
}
type Entry = ReturnType<typeof entryOf>

test('a permit admits each way in once, also where an update is offered', async () => {
  const { site, preflight } = entryOf('1.1.0')
  const { token, ...answer } = await preflight.prepare(site)
  const update = { ...EDITOR_UPDATE, blockedReason: 'no' }
  expect(answer).toEqual({ status: 'entry-preflight', site, state: 'update', update })
  // 32 random bytes make 43 characters of base64url without padding.
  expect([token, preflight.owner(token), preflight.owner('')]).toEqual([
    expect.stringMatching(/^[\w-]{43}$/),
    'me',
    undefined,
  ])
  expect(await preflight.accept(site, 'start', undefined)).toBe(false)
  // Both read files first, and either may be done sooner.
  const both = await Promise.all([preflight.accept(site, 'start', token), preflight.accept(site, 'start', token)])
  // Which of the two calls wins is open, so the answers are sorted: `false` comes before `true`.
  expect(both.sort()).toEqual([false, true])
  // `start` is used up by now, while `open` on the same token has not been asked for yet.
  expect([await preflight.accept(site, 'start', token), await preflight.accept(site, 'open', token)]).toEqual([
    false,
    true,
  ])
})

// Each row spoils one condition after the permit has already admitted once, so the refusal can
// only come from that change.
test.each<[what: string, change: (entry: Entry) => unknown]>([
  ['its time is over', ({ state }) => (state.now = 120_001)],
  ['somebody else has signed in', ({ state }) => (state.owner = 'other')],
  ['something holds the site', ({ state }) => (state.isBusy = true)],
  ['packages are missing', ({ sites }) => (sites.dependenciesPending = () => Promise.reject(new Error('unreadable')))],
  ['the repository is not ready', ({ sites }) => (sites.assertGitWorkflow = () => Promise.reject('no'))],
  ['it is for another site', ({ site }) => (site.id = 'other')],
  ['the editor is another one', ({ root }) => writeFiles(root, { [EDITOR_MANIFEST]: '{}' })],
  ['there is a lock file more', ({ root }) => writeFiles(root, { 'yarn.lock': '' })],
  ['an update was interrupted', ({ root }) => writeFiles(root, { '.vlq-editor-update.json': '' })],
])('a permit admits nobody when %s', async (_what, change) => {
  const entry = entryOf()
  const { state, token } = await entry.preflight.prepare(entry.site)
  expect(state).toBe('ready')
  // The permit was issued at 0 and its last valid moment is 120_000; the first row goes one
  // millisecond further.
  entry.state.now = 120_000
  expect(await entry.preflight.accept(entry.site, 'open', token)).toBe(true)
  change(entry)
  // Asks for `start` because `open` was used up above, and a used action would be refused whatever
  // the row changes.
  expect(await entry.preflight.accept(entry.site, 'start', token)).toBe(false)
})

test.each<[answer: object, change: (entry: Entry) => unknown]>([
  [{ message: '请先登录再启动或进入站点。' }, ({ state }) => (state.owner = undefined)],
  [{ message: '站点正在更新，请等待完成后重试。' }, ({ state }) => (state.isBusy = true)],
  [
    { message: 'no branch' },
    ({ sites }) => (sites.assertGitWorkflow = () => Promise.reject(new LocalSiteGitWorkflowError('no branch'))),
  ],
  [
    { diagnosticAvailable: true },
    ({ sites }) => (sites.assertGitWorkflow = () => Promise.reject(new LocalSiteGitOutputLimitError('status'))),
  ],
  [{ message: expect.stringContaining('contains “#”') }, ({ site }) => (site.root = '/home/C#/site')],
  [
    { message: expect.stringContaining('上次编辑器更新未完成'), update: { recoveryRequired: true } },
    ({ root }) => writeFiles(root, { '.vlq-editor-update.json': '' }),
  ],
  [
    { state: 'setup', setup: { kind: 'x' } },
    ({ sites }) => (sites.setupOfferForSite = async () => ({ setup: { kind: 'x' } })),
  ],
  [
    { message: '无法确认可视化编辑插件的安装版本，请核对依赖和项目配置后重试。' },
    ({ root }) => writeFiles(root, { [EDITOR_MANIFEST]: '{}' }),
  ],
])('a site that needs something else first has no permit: %o', async (answer, change) => {
  const entry = entryOf()
  // The change comes before `prepare` here, so the site never gets as far as a permit.
  change(entry)
  const result = await entry.preflight.prepare(entry.site)
  // `blocked` is the default; the setup row replaces it, as its own `state` is spread later.
  expect(result).toMatchObject({ state: 'blocked', ...answer })
  expect(result.token).toBeUndefined()
})

test('the oldest of 64 permits makes way', async () => {
  const { site, preflight } = entryOf()
  const tokens: (string | undefined)[] = []
  // The first 64 fill the store, and the 65th pushes out index 0. None expires on the way, since
  // the clock stays at 0.
  for (let count = 0; count < 65; count++) tokens.push((await preflight.prepare(site)).token)
  expect([0, 1, 64].map((index) => preflight.owner(tokens[index]))).toEqual([undefined, 'me', 'me'])
})
