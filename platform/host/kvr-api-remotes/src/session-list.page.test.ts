import type { SessionSummary } from '@kestrove-ai/kvr-session'
import { expect, test, vi } from 'vitest'
import { SessionListStore } from './session-list.ts'

test('how sessions get on is told in a free moment, many changes as one; what the user does shows at once', async () => {
  const row = (id: string, updatedAt = 1) => ({ id, updatedAt, projectionValues: {} }) as SessionSummary
  const list = new SessionListStore()
  list.take({ type: 'all', rows: [row('a'), row('b')] })
  await Promise.resolve()
  const heard = vi.fn()
  list.subscribe(heard)
  for (const time of [2, 3]) list.take({ type: 'changed', rows: [row('a', time)], removed: [] })
  await Promise.resolve()
  expect(heard).not.toHaveBeenCalled()
  await vi.waitFor(() => expect(heard).toHaveBeenCalledOnce())

  list.retain('b', { mainView: 1 })
  await Promise.resolve()
  expect(heard).toHaveBeenCalledTimes(2)
  list.take({ type: 'changed', rows: [row('new')], removed: [] })
  await Promise.resolve()
  expect(heard).toHaveBeenCalledTimes(3)
})
