import { expect, test } from 'vitest'
import { hostWithPage, said } from '../common/test-page.ts'
import { DESKTOP_AUTOMATIONS_PATH, handleDesktopAutomationsRequest } from './route.ts'
import { startTestHost, testDraft, testHome } from './test-host.ts'

test('the page lists, makes, changes, runs and deletes tasks', async () => {
  const { automations } = await startTestHost(testHome())
  const send = await hostWithPage({
    [DESKTOP_AUTOMATIONS_PATH]: (...asked) => handleDesktopAutomationsRequest(...asked, automations),
  })
  const get = (query = '') => said(send(`${DESKTOP_AUTOMATIONS_PATH}?${query}`, 'GET'))
  const post = (query: string, body: unknown = {}) => said(send(`${DESKTOP_AUTOMATIONS_PATH}?${query}`, 'POST', body))

  const [status, task] = (await post('action=create', testDraft())) as [number, { id: string }]
  const { id } = task
  const execution = { status: 'error', revision: '', error: '任务执行上下文尚未就绪。' }
  expect([status, await get()]).toEqual([201, [200, { definitions: [task], execution }]])
  expect(await post('action=preview', testDraft())).toMatchObject([200, { duplicateId: id }])
  expect(await post('action=create', testDraft())).toMatchObject([
    400,
    { error: expect.stringMatching('matching automation') },
  ])
  expect(await post(`action=update&id=${id}`, { title: 'Later' })).toMatchObject([200, { id, title: 'Later' }])
  const [, { run }] = (await post(`action=run&id=${id}`)) as [number, { run: { id: string } }]
  expect(run).toMatchObject({ status: 'completed', title: 'Later' })
  expect(await get(`action=runs&id=${id}&limit=1`)).toEqual([200, { runs: [run], nextCursor: null }])
  expect(await get()).toMatchObject([200, { latest: [run] }])
  expect(await post(`action=cancel-run&id=${id}&runId=${run.id}`)).toMatchObject([
    409,
    { error: expect.stringMatching('刷新运行历史') },
  ])
  expect(await post(`action=archive&id=${id}`)).toEqual([200, { ok: true }])
  expect(await get('action=targets')).toEqual([200, { targets: [] }])
})

test('what the page can not mean is refused, each with its own answer', async () => {
  const { ctx, automations } = await startTestHost(testHome())
  const send = await hostWithPage({
    [DESKTOP_AUTOMATIONS_PATH]: (...asked) => handleDesktopAutomationsRequest(...asked, automations),
  })
  const { agent } = await ctx.agents.create({ meta: {} })
  const cases: [string, string, unknown, number, string?][] = [
    ['GET', 'action=create', undefined, 405, 'method not allowed'],
    ['GET', 'action=runs', undefined, 400, 'automation id required'],
    ['GET', 'action=runs&id=a&limit=0', undefined, 400, 'invalid history limit'],
    ['GET', 'action=runs&id=a&cursor=x', undefined, 400, 'invalid history cursor'],
    ['POST', 'action=list', {}, 400, 'automation id required'],
    ['POST', 'action=list&id=a', {}, 404, 'unknown automation action'],
    ['POST', 'action=update&id=a', {}, 404, 'automation not found'],
    ['POST', 'action=cancel-run&id=a', {}, 400, 'automation run id required'],
    ['POST', 'action=create', 'x'.repeat(40_000), 413, 'request body is too large'],
    ['POST', 'action=confirm-execution', {}, 410, '任务已自动使用当前登录上下文，无需确认。'],
    ['POST', 'action=creation-prompt', { sessionId: agent.id }, 400, 'invalid automation creation prompt'],
    ['POST', 'action=creation-prompt', { sessionId: agent.id, prompt: 'Every day' }, 200],
  ]
  for (const [method, query, body, status, error] of cases) {
    const answer = await said(send(`${DESKTOP_AUTOMATIONS_PATH}?${query}`, method, body))
    expect([query, ...answer]).toEqual([query, status, error ? { error } : { accepted: true }])
  }
  await agent.whenIdle()
  expect(agent.session.info.title).toBe('Every day')
  const stranger = await send(DESKTOP_AUTOMATIONS_PATH, 'POST', {}, { origin: 'http://127.0.0.1:1' })
  expect(stranger.status).toBe(403)
})
