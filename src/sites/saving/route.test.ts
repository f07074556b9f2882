import { SITE_REPAIR_MAX_REQUEST_BYTES } from 'kvr-plugin-velquarin-provider/contracts'
import { expect, test } from 'vitest'
import { messageOf } from '../../common/message-of.ts'
import { writeFiles } from '../../common/test-folder.ts'
import { hostWithPage, said } from '../../common/test-page.ts'
import { LocalSiteGitOutputLimitError } from '../errors.ts'
import { resolveCloudSiteForRoot, type SitePublishOutcome } from '../publishing/publish.ts'
import { SitePublishTracker } from '../publishing/tracker.ts'
import { handleVisualEditorRepoRequest } from './route.ts'
import { bash, testSaving } from './test-saving.ts'

/** The visual editor of a copy that can be saved. What comes of a publication is the test's to say. */
async function testEditor() {
  const saving = await testSaving()
  const { service, integration, saves, root } = saving
  const publication: { outcome: SitePublishOutcome } = { outcome: { status: 'not-cloned' } }
  const tracker = new SitePublishTracker(service, async () => publication.outcome)
  const services = {
    repo: service,
    integration,
    save: saves,
    publish: tracker.start.bind(tracker),
    publishStatus: tracker.inspect.bind(tracker),
    resolveCloudSite: (folder: string) => resolveCloudSiteForRoot({ sites: service }, folder),
  }
  const reported: string[] = []
  const report = (cause: unknown) => void reported.push(messageOf(cause))
  const request = await hostWithPage({
    '/repo': (...asked) => handleVisualEditorRepoRequest(...asked, services, report),
  })
  const send = (body: unknown, headers = {}) => said(request('/repo', 'POST', body, headers))
  const ask = async (action: string, more = {}) => (await send({ action, root, ...more }))[1] as Record<string, any>
  return { ...saving, publication, reported, request, send, ask }
}

test('the editor reads a site, has it saved, pulled, merged and published', async () => {
  const { ask, root, site, agent, git, script, publish, ended, merged, register, rows, publication } =
    await testEditor()
  git('config', 'user.name', 'Mei')
  git('config', 'user.email', 'mei@example.test')
  const { siteId: cloudSiteId, name: cloudSiteName } = site
  const clean = { branch: 'master', ahead: 0, behind: 0, changed: 0, cloudSiteId, cloudSiteName, cnPreviewUrl: null }
  const read = await ask('status')
  expect(read).toMatchObject({ status: 'repo', repo: clean })
  expect(Object.keys(read.repo)).not.toContain('remoteUrl')
  await publish({ 'index.html': 'theirs\n' })
  expect(await ask('status')).toMatchObject({ repo: { behind: 0 } })
  expect(await ask('status', { refresh: true })).toMatchObject({ repo: { behind: 1, updateAvailable: true } })
  expect(await ask('pull')).toMatchObject({ status: 'pulled', changed: true, repo: clean })
  expect(await ask('pull-progress')).toEqual({ status: 'pull-progress', phase: null })

  writeFiles(root, { 'index.html': 'mine\n' })
  expect(await ask('save-status')).toEqual({ status: 'save-task', task: null })
  const { task } = await ask('save', { sessionId: agent.id })
  expect(task).toMatchObject({ root, state: 'running' })
  await ended()
  expect(await ask('save-status')).toMatchObject({ task: { id: task.id, state: 'saved' } })
  expect(await ask('save-cancel', { taskId: '0'.repeat(36) })).toMatchObject({ status: 'failed' })

  await publish({ 'index.html': 'theirs again\n' })
  git('commit', '--quiet', '--allow-empty', '--message=Mine')
  const need = await ask('pull')
  expect(need).toMatchObject({ status: 'needs-integration', message: '本机和云端都有新内容，需要先合并。' })
  const { token } = need.integration
  const { status, repo, plan } = await ask('integration-prepare', { token })
  expect([status, plan]).toEqual(['integration-ready', expect.any(String)])
  script.agent.push(bash('git commit --quiet --no-edit'))
  const { fingerprint } = repo.workState
  const merge = await ask('integrate', { sessionId: agent.id, fingerprint, token })
  expect(merge).toMatchObject({ status: 'integration-task', task: { phase: 'running' } })
  await merged()
  expect(await ask('integration-status')).toMatchObject({ task: { id: merge.task.id, phase: 'completed' } })

  const target = { target: 'US' } as const
  expect(await ask('publish', target)).toMatchObject({
    status: 'failed',
    message: expect.stringMatching(/^本地还没有/),
  })
  publication.outcome = { status: 'publish-choice', message: 'Choose' }
  expect(await ask('publish', target)).toEqual(publication.outcome)
  const published = { ...target, cloudSiteId, commitSha: 'c' } as const
  publication.outcome = { status: 'published', ...published, build: { buildRecordId: '1', buildStatus: 'QUEUED' } }
  const started = await ask('publish', target)
  expect(started).toEqual({ status: 'published', ...published, task: expect.objectContaining({ state: 'queued' }) })
  expect(await ask('publish-status', target)).toMatchObject({ status: 'publish-task', task: { id: started.task.id } })
  expect(await ask('publish-status')).toEqual({ status: 'publish-task', task: null })

  const [{ git: _link, ...local }] = rows() as [ReturnType<typeof rows>[0]]
  register(local)
  expect(await ask('status')).toEqual({ status: 'local' })
  register()
  expect(await ask('status')).toEqual({ status: 'failed', message: '项目已移除，请从网站列表重新打开。' })
})

test('an agent hears of a failure once, and the editor why there was one', async () => {
  const { ask, agent, endpoint, service, reported } = await testEditor()
  const context = { operation: 'pull', message: 'The remote is away.' }
  const request = { sessionId: agent.id, context, requestId: '01234567-89ab-cdef-0123-456789abcdef' }
  expect(await ask('repair', request)).toEqual({ status: 'accepted' })
  expect(await ask('repair', request)).toEqual({ status: 'accepted' })
  await agent.whenIdle()
  expect(endpoint.requests).toHaveLength(1)
  const { sessionId } = request
  expect(await ask('resolve', { sessionId })).toEqual({ status: 'accepted' })
  expect(await ask('diagnose-output-limit', { sessionId, operation: 'pull', context })).toEqual({ status: 'accepted' })
  await agent.whenIdle()
  expect(endpoint.requests).toHaveLength(3)

  const limit = new LocalSiteGitOutputLimitError('status')
  service.gitPull = () => Promise.reject(limit)
  expect(await ask('pull')).toEqual({ status: 'failed', message: limit.message, diagnosticAvailable: true })
  service.gitPull = () => Promise.reject(new Error('odd'))
  expect(await ask('pull')).toEqual({ status: 'failed', message: '操作失败，请检查网络后重试。\nodd' })
  expect(reported).toEqual([limit.message, 'odd'])
})

test('only what the editor may wish is done', async () => {
  const { request, send, root, agent } = await testEditor()
  const status = { action: 'status', root }
  expect((await said(request('/repo', 'PUT', status)))[0]).toBe(405)
  expect(await send(status, { origin: 'http://127.0.0.1:1' })).toEqual([403, { error: 'forbidden' }])
  expect((await send(status, { 'content-type': 'text/plain' }))[0]).toBe(415)
  const context = { operation: 'pull', message: 'm' }
  const repair = { action: 'repair', root, sessionId: agent.id, context }
  const resolve = JSON.stringify({ ...repair, action: 'resolve' })
  for (const wish of [
    { ...status, refresh: 'yes' },
    { ...status, more: 1 },
    { ...status, root: 'site' },
    { ...status, root: `/${'a'.repeat(1024)}` },
    { ...status, root: '/a\tb' },
    { action: 'save-cancel', root, taskId: 'A'.repeat(36) },
    { action: 'publish', root },
    repair,
    { ...repair, requestId: '0'.repeat(36) },
    JSON.stringify(status).padEnd(8193),
    resolve.padEnd(SITE_REPAIR_MAX_REQUEST_BYTES + 1),
  ]) {
    expect(await send(wish)).toEqual([400, { error: 'invalid visual editor repo request' }])
  }
  expect(await send(resolve.padEnd(8193))).toEqual([200, { status: 'accepted' }])
  expect((await send({ ...status, root: 'C:/site' }))[0]).toBe(200)
  await agent.whenIdle()
})
