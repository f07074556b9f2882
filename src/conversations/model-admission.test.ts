/*
 * Drives the admission check through a real Context that holds just the services a case provides,
 * so the choice of services decides which branch runs. A table pairs services and a choice with
 * the sentence of the refusal, or with undefined where the model is admitted. Two more tests cover
 * a provider whose list never arrives, on fake timers, and where a conversation's model comes
 * from.
 */
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { requireAvailableModel, requireSessionModel } from './model-admission.ts'

const choice = { provider: 'p', model: 'big' }
const models = async () => [{ id: 'big' }]

function hostWith(services: Record<string, unknown>): Context {
  const ctx = new Context()
  for (const [name, service] of Object.entries(services)) ctx.provide(name, service)
  return ctx
}

function maker(status: string, signedIn = true) {
  const groups = [{ provider: 'p', name: 'P', models: [{ id: 'big', name: 'Big' }] }]
  const auth = { requestIdentity: () => (signedIn ? {} : undefined) }
  return { velquarinProvider: { auth, catalogSnapshot: () => ({ status, groups }) } }
}

const own = { llm: { providers: () => [{ id: 'p', models }] } }

// The desktop case offers the same model through llm, yet is refused, because desktopProfiles is
// looked at before llm.
test.each<[string, Record<string, unknown>, typeof choice | undefined, string | undefined]>([
  ['nothing chosen', own, undefined, '请先选择可用模型，再提交任务。'],
  ['half a choice', own, { provider: ' ', model: 'big' }, '请先选择可用模型，再提交任务。'],
  ['one of the maker', maker('ready'), choice, undefined],
  [
    'another one',
    maker('ready'),
    { provider: 'p', model: 'small' },
    '当前模型不可用，请重新获取模型并确认选择后再提交。',
  ],
  ['a list that is still read', maker('loading'), choice, '当前模型不可用，请重新获取模型并确认选择后再提交。'],
  ['nobody signed in', maker('ready', false), choice, '当前模型不可用，请重新获取模型并确认选择后再提交。'],
  ['a desktop without the maker', { ...own, desktopProfiles: {} }, choice, '当前企业模型目录不可用，请重试。'],
  ['one of the host', own, choice, undefined],
  ['no models at all', {}, choice, '当前模型服务不可用，请重新选择模型。'],
  ['one that is gone', own, { provider: 'p', model: 'old' }, '当前模型 old 不可用，请重新选择模型。'],
])('a model is admitted or refused: %s', async (_name, services, model, refusal) => {
  // An admitted model resolves to undefined and a refused one to its message, so a single
  // comparison serves both.
  const answer = await requireAvailableModel(hostWith(services), model).catch((error) => error.message)
  expect(answer).toBe(refusal)
})

test('a list of models that never comes is not waited for', async () => {
  vi.useFakeTimers()
  const ctx = hostWith({ llm: { providers: () => [{ id: 'p', models: () => new Promise(() => undefined) }] } })
  // The expectation is attached before the clock moves, or the rejection would come while nothing
  // handles it.
  const refused = expect(requireAvailableModel(ctx, choice)).rejects.toThrow('模型检查超时，请重试。')
  await vi.advanceTimersByTimeAsync(15_000)
  await refused
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test('a conversation has its own model, or that of new ones', async () => {
  // The host does not list usual, so its name in the refusal shows that the default was consulted.
  const ctx = hostWith({ ...own, agentDefaultModel: { current: () => ({ provider: 'p', model: 'usual' }) } })
  const agent = (model?: typeof choice) => ({ model: { current: () => model } }) as never
  await requireSessionModel(ctx, agent(choice))
  await expect(requireSessionModel(ctx, agent())).rejects.toThrow('当前模型 usual 不可用')
})
