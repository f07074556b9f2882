import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { hostWithPage, said } from '../../common/test-page.ts'
import { LocalSiteCloneConflictError, LocalSiteGitNetworkError, LocalSiteInstallError } from '../errors.ts'
import type { LocalSitesService } from './local-sites.ts'
import { handleLocalSitesRequest } from './route.ts'
import { testRunnableSite } from './test-project.ts'

const TOKEN = 'x'.repeat(43)
const ATTEMPT = 'a'.repeat(16)

/** The route as the page finds it. */
async function page(
  sites: object,
  pickDirectory = async (): Promise<string | null> => null,
  send?: () => Promise<void>,
) {
  const reported: string[] = []
  const report = (cause: unknown) => void reported.push((cause as Error).message)
  const request = await hostWithPage({
    '/sites': (...asked) => handleLocalSitesRequest(...asked, sites as LocalSitesService, pickDirectory, report, send),
  })
  const ask = (action: string, more = {}) => said(request('/sites', 'POST', { action, ...more }))
  return { request, reported, ask }
}

posixTest('a site is added, looked at, started, opened, stopped and removed', async () => {
  // No newer editor is known.
  vi.stubEnv('npm_config_registry', 'http://127.0.0.1:9')
  onTestFinished(() => void vi.unstubAllEnvs())
  const { service, manager, root, id } = await testRunnableSite()
  let picked: string | null = null
  const { request, reported, ask } = await page(service, async () => picked)
  expect(await ask('add')).toEqual([200, { status: 'cancelled', sites: [] }])
  expect(await ask('start', { id })).toEqual([404, { error: 'local site not found' }])
  picked = testFolder()
  const refusal = { status: 'invalid', root: picked, issues: ['missing-package-json'], sites: [] }
  expect(await ask('add')).toEqual([200, refusal])
  writeFiles(picked, { 'a/package.json': '[]' })
  expect(await ask('add')).toMatchObject([200, { root: path.join(picked, 'a'), issues: ['invalid-package-json'] }])
  writeFiles(picked, { 'b/package.json': '[]' })
  expect(await ask('add')).toEqual([200, refusal])
  picked = root
  expect(await ask('add')).toMatchObject([200, { status: 'ready', sites: [{ id, root }] }])
  expect(await said(request('/sites', 'GET'))).toMatchObject([200, { status: 'ready', sites: [{ id }] }])

  const enter = async (action: string, preflightToken?: string) =>
    (await ask(action, { id, ...(preflightToken && { preflightToken }) }))[1] as Record<string, any>
  const { token, ...seen } = await enter('start')
  expect(seen).toMatchObject({ status: 'entry-preflight', state: 'ready', site: { runtime: { status: 'stopped' } } })
  expect(await enter('start', token)).toMatchObject({ status: 'ready', sites: [{ runtime: { status: 'running' } }] })
  expect(await enter('open', token)).toMatchObject({ status: 'open', site: { id } })
  // Each permit admits one start, of whatever kind, and one look.
  for (const action of ['start', 'restart', 'open']) {
    expect(await enter(action, token)).toMatchObject({ status: 'entry-preflight', state: 'ready' })
  }
  expect(await ask('check-editor-update', { root })).toEqual([200, { status: 'editor-update', root }])
  expect(await ask('stop', { id })).toMatchObject([200, { sites: [{ runtime: { status: 'stopped' } }] }])

  vi.spyOn(manager, 'start').mockRejectedValueOnce(new Error('port taken'))
  const failed = await enter('restart', (await enter('restart')).token)
  expect(failed).toMatchObject({ status: 'start-failed', site: { id }, sites: [{ id }] })
  expect(reported).toEqual(['port taken'])
  expect(await ask('remove', { id })).toEqual([200, { status: 'ready', sites: [] }])
  expect((await ask('stop', { id }))[0]).toBe(404)
})

posixTest('an exchange of packages that was interrupted is taken back when the user says so', async () => {
  const { service, root, id } = await testRunnableSite()
  const { ask, reported } = await page(service, async () => root)
  await ask('add')
  expect(await ask('recover-packages', { id: '0'.repeat(20) })).toEqual([404, { error: 'local site not found' }])
  expect(await ask('recover-packages', { id })).toMatchObject([200, { status: 'install-failed' }])
  const backup = `${root}/.vlq-dependency-sync-abc123`
  writeFiles(root, {
    '.vlq-dependency-sync.json': { backupDirectory: backup },
    [`${path.basename(backup)}/original-node_modules/former`]: '',
  })
  expect((await service.list())[0]).toMatchObject({ recovery: 'restore' })
  const [status, answer] = await ask('recover-packages', { id })
  expect([status, answer]).toMatchObject([200, { status: 'ready', sites: [{ id }] }])
  expect([(await service.list())[0]!.recovery, existsSync(`${root}/node_modules/former`)]).toEqual([undefined, true])
  expect(reported).toEqual([expect.stringContaining('找不到上次操作的备份')])
})

const CLONE = { siteSlug: 'shop', name: 'Shop', remoteUrl: 'https://git/shop.git', branch: 'main', provider: 'gitea' }

test('what went wrong is told in the words that fit it', async () => {
  const failures: Record<string, Error> = {}
  const fail = (name: string) => async () => Promise.reject(failures[name])
  const sites = { list: async () => [], clone: fail('clone'), installDependencies: fail('install') }
  const { reported, ask } = await page(sites, () => Promise.reject(new Error('no picker')))
  const answers: [cause: Error, message: RegExp][] = [
    [new LocalSiteCloneConflictError('/home/mei/shop'), /^目标目录已存在/],
    [new LocalSiteGitNetworkError('timed out'), /网络/],
    [new Error('broken'), /^克隆失败。/],
  ]
  for (const [cause, message] of answers) {
    failures.clone = cause
    const expected = { status: 'clone-failed', sites: [], message: expect.stringMatching(message) }
    expect(await ask('clone', CLONE)).toEqual([200, expected])
  }
  failures.install = new Error('//registry/:_authToken=secret')
  expect(await ask('install-dependencies', { token: TOKEN })).toMatchObject([200, { status: 'install-failed' }])
  expect(await ask('add')).toEqual([500, { error: 'local sites request failed' }])
  const unfinished = await page({ add: fail('add') }, async () => '/site')
  failures.add = new LocalSiteInstallError('上次样式生成未正常结束')
  expect(await unfinished.ask('add')).toEqual([500, { error: '上次样式生成未正常结束' }])
  const causes = answers.map(([cause]) => cause.message)
  expect(reported).toEqual([...causes, 'local site dependency installation failed', 'no picker'])
  expect(await ask('diagnose', { sessionId: 's', prompt: 'why?' })).toEqual([
    503,
    { error: 'session prompt is unavailable' },
  ])
})

test('only the window’s own page may ask, and only for what there is', async () => {
  const { request, ask } = await page({ clone: async () => ({}), list: async () => [] })
  const add = JSON.stringify({ action: 'add' })
  const padded = (size: number) => add.padEnd(size)
  const refusals: [number, Promise<Response>][] = [
    [405, request('/sites', 'PUT', add)],
    [403, request('/sites', 'POST', add, { origin: 'http://127.0.0.1' })],
    [415, request('/sites', 'POST', add, { 'content-type': 'text/plain' })],
    [200, request('/sites', 'POST', padded(16 * 1024), { 'content-type': ' Application/JSON; charset=utf-8' })],
    [400, request('/sites', 'POST', padded(16 * 1024 + 1))],
    [400, request('/sites', 'POST', '{')],
  ]
  for (const [status, answer] of refusals) expect((await answer).status).toBe(status)

  const id = '0'.repeat(20)
  const update = { root: '/site', token: TOKEN, attemptId: ATTEMPT }
  const wishes: [action: string, more: object][] = [
    ['fly', {}],
    ['add', { extra: 1 }],
    ['start', { id, preflightToken: null }],
    ['stop', { id, preflightToken: TOKEN }],
    ['stop', { id: 'x' }],
    ['check-editor-update', { root: '/site', token: TOKEN }],
    ['check-editor-update', { root: '/si\nte' }],
    ['editor-update-progress', { ...update, confirmedDeclaration: '1.0.0' }],
    ['update-editor', { ...update, confirmedDeclaration: '^1.0.0' }],
    ['create-project', { token: TOKEN, attemptId: ATTEMPT, name: 'shop', settings: {}, ownerKey: '[]' }],
    ['diagnose', { sessionId: 's', prompt: ' ' }],
    ...[
      { parentDir: 'relative' },
      { other: 'x' },
      { siteSlug: '..' },
      { name: ' ' },
      { remoteUrl: 'http://git/shop.git' },
      { branch: '-x' },
      { branch: 'a..b' },
      { branch: 'a b' },
      { provider: 'other' },
    ].map((wrong): [string, object] => ['clone', { ...CLONE, ...wrong }]),
  ]
  for (const [action, more] of wishes) {
    expect([action, more, await ask(action, more)]).toEqual([
      action,
      more,
      [400, { error: 'invalid local sites request' }],
    ])
  }
  for (const parentDir of ['/sites', 'C:/sites', String.raw`\\server\sites`]) {
    expect(await ask('clone', { ...CLONE, parentDir })).toMatchObject([200, { status: 'cloned' }])
  }
})
