/*
 * Drives a real AutomationGate with an identity that the tests swap at will and an approval file
 * in a folder of its own. The tests change `state`, and the gate sees it on its next look, either
 * through `refresh()` or through `snapshot()`, `isOpen()` and `capture()`, which refresh first.
 * Approvals are written asynchronously, so the tests await `ready`, `close()` or `vi.waitFor`
 * before they judge the outcome or the disk.
 */
import { readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder } from '../common/test-folder.ts'
import type { ApprovalStorage } from './approval.ts'
import { approvalFile } from './approval.ts'
import { AutomationGate } from './gate.ts'

const MEI = { accountId: 'mei', tenantId: 'tea' }
const MEI_ELSEWHERE = { accountId: 'mei', tenantId: 'books' }

/** A computer on which somebody signs in and out. `record` is what a former start has left. */
function computer(identity: unknown = MEI, record?: unknown) {
  const file = path.join(testFolder(record === undefined ? {} : { 'approval.json': record }), 'approval.json')
  const state = { identity, loading: false, reason: undefined as string | undefined }
  return {
    state,
    file,
    record: () => JSON.parse(readFileSync(file, 'utf8')),
    // The callbacks read `state` anew on each call, so a change reaches a gate that is already
    // running. Calling `start()` again uses the same file and so stands for a restart.
    start: (storage: ApprovalStorage = approvalFile(file)) =>
      new AutomationGate(
        () => state.identity,
        storage,
        () => state.loading,
        () => state.reason,
      ),
  }
}

posixTest('work runs for whoever is signed in, once that is on the disk, also after a restart', async () => {
  const { start, record, file, state } = computer()
  const gate = start()
  const recorded: unknown[] = []
  // Listeners are called synchronously while the gate changes. Reading the file right here shows
  // that the revision was on the disk by the time the gate opened, not merely soon after.
  gate.subscribe(() => gate.isOpen() && recorded.push(record().revision))
  expect(gate.snapshot().status).toBe('loading')
  expect(() => gate.capture()).toThrow('定时任务已暂停，当前账号执行上下文尚未就绪。')
  await gate.ready
  const { revision } = gate.snapshot()
  expect(gate.snapshot()).toEqual({ status: 'ready', revision, identity: MEI, lastConfirmed: MEI })
  expect(readFileSync(file, 'utf8')).toBe(JSON.stringify({ version: 1, lastConfirmed: MEI, revision }))
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(recorded[0]).toBe(revision)
  gate.capture(revision).check()
  // A stamp that is given must equal the present revision, even while the gate is open; only
  // leaving it out means "whatever holds now".
  expect(() => gate.capture('')).toThrow('尚未就绪')
  await gate.close()
  expect(gate.isOpen()).toBe(false)

  const next = start()
  await next.ready
  expect(next.snapshot()).toMatchObject({ status: 'ready', revision })
  await next.close()

  state.identity = MEI_ELSEWHERE
  const written: unknown[] = []
  const storage = approvalFile(file)
  // The old revision belongs to the other tenant, so it is first struck from the record and only
  // then is the new account approved. The wrapper keeps both writes, in their order.
  const elsewhere = start({
    read: storage.read,
    write: async (approval) => {
      written.push(approval)
      await storage.write(approval)
    },
  })
  await elsewhere.ready
  const now = elsewhere.snapshot()
  expect(now).toMatchObject({ status: 'ready', lastConfirmed: MEI_ELSEWHERE })
  expect(now.revision).not.toBe(revision)
  expect(written).toEqual([
    { version: 1, lastConfirmed: MEI },
    { version: 1, lastConfirmed: MEI_ELSEWHERE, revision: now.revision },
  ])
})

test('with another account, or none, everything ends that ran for the last one', async () => {
  const { start, record, state } = computer()
  const gate = start()
  await gate.ready
  const changes: [unknown, string][] = [
    [MEI_ELSEWHERE, 'loading'],
    [undefined, 'login-required'],
    [{ accountId: 'mei', tenantId: ' ' }, 'login-required'],
    [MEI, 'loading'],
  ]
  for (const [identity, status] of changes) {
    // After the steps without a valid identity there is no approval, hence no lease to take into
    // the next one.
    const lease = gate.isOpen() ? gate.capture() : undefined
    state.identity = identity
    gate.refresh()
    expect(gate.snapshot().status).toBe(status)
    if (lease) {
      expect(lease.signal.reason.message).toBe('任务执行账号状态已变化，本次执行已停止。')
      expect(lease.check).toThrow('任务执行账号已变化，本次执行已停止。')
      expect(() => gate.capture(lease.stamp)).toThrow('尚未就绪')
    }
    if (identity === undefined) await vi.waitFor(() => expect(record()).not.toHaveProperty('revision'))
    if (status === 'loading') await vi.waitFor(() => expect(gate.snapshot().status).toBe('ready'))
  }
  const { signal } = gate.capture()
  state.loading = true
  // The order in the array matters: `snapshot()` notices the loading and aborts the signal, which
  // is read after it.
  expect([gate.snapshot().status, signal.aborted]).toEqual(['loading', true])
  await gate.close()
  expect(record()).toEqual({ version: 1, lastConfirmed: MEI })
})

test('a change while the approval is written leaves none', async () => {
  const { start, state, file } = computer()
  const storage = approvalFile(file)
  const written: unknown[] = []
  const gate = start({
    read: storage.read,
    write: async (approval) => {
      written.push(approval)
      // The account goes away in the middle of the write. The check after the write finds this,
      // and a second write takes the revision back; `lastConfirmed` stays undefined because it is
      // set only after that check.
      state.identity = undefined
    },
  })
  await gate.ready
  await gate.close()
  expect(written).toEqual([
    { version: 1, lastConfirmed: MEI, revision: expect.any(String) },
    { version: 1, lastConfirmed: undefined },
  ])
})

test('a reason against tasks pauses them for as long as it lasts, and nothing turns in circles meanwhile', async () => {
  const { start, state } = computer()
  state.reason = 'no models'
  const gate = start()
  await gate.ready
  // Everything else of the process goes on.
  await new Promise((resolve) => setTimeout(resolve, 0))
  // Had the gate kept retrying through promises alone, the timer above would never have fired and
  // this line would not be reached.
  expect(gate.snapshot()).toMatchObject({ status: 'error', error: 'no models' })
  await expect(gate.activate(gate.snapshot().revision)).rejects.toThrow('请先登录')
  state.reason = undefined
  gate.refresh()
  await vi.waitFor(() => expect(gate.isOpen()).toBe(true))
  // The revision is compared before an open gate returns early, so a stale caller is refused here
  // too.
  await expect(gate.activate('another')).rejects.toThrow('账号状态已变化，正在准备当前执行上下文。')
})

test.each<[string, unknown]>([
  ['of another version', { version: 2 }],
  ['of nobody', { version: 1, revision: 'r' }],
  ['half written', '{"version":1'],
])('a record %s stops all tasks until the next start', async (_name, record) => {
  const { start } = computer(MEI, record)
  const gate = start()
  await gate.ready
  // The failure is never cleared, so the valid sign-in of MEI does not get an approval either.
  expect(gate.snapshot()).toMatchObject({ status: 'error', error: '无法读取任务执行上下文记录。' })
})

test('what can not be recorded is not approved', async () => {
  const { start, file } = computer()
  const gate = start({
    read: approvalFile(file).read,
    write: async () => {
      throw new Error('disk full')
    },
  })
  // `ready` still settles: the failure keeps the gate from trying again.
  await gate.ready
  expect(gate.snapshot()).toMatchObject({
    status: 'error',
    error: '无法保存任务执行上下文记录，自动化任务已暂停。',
  })
  await gate.close()
})
