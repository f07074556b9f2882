import path from 'node:path'
import { scheduleExecutionAllowed } from '@kestrove-ai/kvr-schedule'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { installAutomationGate } from './gate-runtime.ts'

const MEI = { accountId: 'mei', tenantId: 'tea' }

/** The maker's provider, as far as the gate asks it. */
function provider() {
  // Does nothing until the gate subscribes, so the state may change earlier without harm.
  let tell = () => {}
  const subscribe = (listener: () => void) => {
    tell = listener
    return () => {}
  }
  const state = { identity: undefined as typeof MEI | undefined, loading: false, catalog: 'ready', request: {} }
  const service = {
    auth: {
      automationIdentity: () => state.identity,
      automationIdentityLoading: () => state.loading,
      requestIdentity: () => state.request,
      isCurrentRequest: (request: object) => request === state.request,
    },
    catalogSnapshot: () => ({ status: state.catalog, groups: [] }),
    // Never calls its listener, so a change is heard through the catalog listener alone.
    subscribeAuthChanges: () => () => {},
    subscribeCatalogChanges: subscribe,
  }
  const become = (change: Partial<typeof state>) => {
    // The state has to change before the listener is told, or the gate would read the old one.
    Object.assign(state, change)
    tell()
  }
  return { service, become }
}

test('tasks wait for a sign-in with models, and go on while the same models are read once more', async () => {
  const ctx = new Context()
  const gate = installAutomationGate(ctx, path.join(testFolder(), 'approval.json'))
  const { service, become } = provider()
  await gate.ready
  expect(gate.snapshot().status).toBe('loading')
  // `provide` answers the function that takes the provider away again, used near the end.
  const leave = ctx.provide('velquarinProvider', service as never)
  expect([gate.snapshot().status, scheduleExecutionAllowed(ctx)]).toEqual(['login-required', false])

  become({ identity: MEI, catalog: 'loading' })
  expect(gate.snapshot().status).toBe('loading')
  become({ catalog: 'ready' })
  // Opening takes a moment after the catalog is ready, hence the wait; closing is expected at
  // once.
  await vi.waitFor(() => expect(scheduleExecutionAllowed(ctx)).toBe(true))
  const lease = gate.capture()
  // Reading the catalog again must not end a running lease, so `check` may not throw.
  become({ catalog: 'loading' })
  lease.check()
  // A new object is a different request, even with the same account, and that ends the lease.
  become({ request: {} })
  expect(lease.signal.aborted).toBe(true)

  for (const [catalog, error] of [
    ['empty', '当前账号暂无可用模型，任务暂不可执行。'],
    ['error', '当前账号模型权限暂不可用，恢复后任务将按原计划继续。'],
  ] as const) {
    become({ catalog })
    expect(gate.snapshot()).toMatchObject({ status: 'error', error })
    become({ catalog: 'ready' })
    await vi.waitFor(() => expect(gate.isOpen()).toBe(true))
  }
  await leave()
  expect(gate.snapshot().status).toBe('login-required')
  // With the gate gone, nothing holds the schedule back any more.
  await ctx.fiber.dispose()
  expect(scheduleExecutionAllowed(ctx)).toBe(true)
})

test('a sign-in that runs out without a word is noticed', async () => {
  // Only the interval is faked; other timers stay real, so that waiting for `ready` can't hang on
  // them.
  vi.useFakeTimers({ toFake: ['setInterval'] })
  const ctx = new Context()
  const { service } = provider()
  const identity = vi.fn<() => typeof MEI | undefined>(() => MEI)
  service.auth.automationIdentity = identity
  ctx.provide('velquarinProvider', service as never)
  const gate = installAutomationGate(ctx, path.join(testFolder(), 'approval.json'))
  await gate.ready
  const { signal } = gate.capture()
  // No listener is called here, so the gate has to find out by itself within the second that
  // passes next.
  identity.mockReturnValue(undefined)
  vi.advanceTimersByTime(1000)
  expect(signal.aborted).toBe(true)
  vi.useRealTimers()
  await ctx.fiber.dispose()
})
