/*
 * Runs installDesktopFolderOpen against a stubbed desktop bridge whose queue is a plain array,
 * with the connection state in a real snapshot store. The tests push launches, ring the listener
 * that the installer registered, and read what was handed to complete. They cover the order of the
 * answers, a lost connection, a page that is removed in the middle of a folder, and a loader that
 * fails.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { DesktopFolderLaunch } from '../folder-open-contract.ts'
import { installDesktopFolderOpen } from './native-folder-open.ts'

function start(loaded = async () => {}) {
  const state = createSnapshotStore('connected')
  const waiting: DesktopFolderLaunch[] = []
  const completed: unknown[] = []
  // Does nothing until the installer registers its listener; what is queued before that has to be
  // found by the installer's own first look.
  let tell = () => {}
  vi.stubGlobal('kvrDesktopFolderOpen', {
    next: async () => waiting.shift() ?? null,
    complete: async (...answer: unknown[]) => void completed.push(answer),
    onAvailable(listener: () => void) {
      tell = listener
      return () => undefined
    },
  })
  const create = vi.fn(async ({ path }: { path: string }) => {
    // Longer than the limit of 16,384 characters, so that the cut shows in the answer to launch 3.
    if (path === '/bad') throw new Error('x'.repeat(20_000))
    if (path === '/full') throw new Error('The disk is full.')
    return { workspaceId: path }
  })
  const openSession = vi.fn()
  const remove = installDesktopFolderOpen({
    loader: { await: loaded },
    connection: { state },
    workspaces: { create },
    locale: { bind: () => (said: string) => (said === 'The disk is full.' ? '磁盘已满。' : said) },
    sessions: { create: async ({ workspaceId }: { workspaceId: string }) => `in ${workspaceId}` },
    get: () => ({ openSession }),
  } as never)
  onTestFinished(() => {
    remove()
    vi.unstubAllGlobals()
  })
  const arrive = (...launches: DesktopFolderLaunch[]) => {
    waiting.push(...launches)
    tell()
  }
  return { state, waiting, completed, create, openSession, remove, arrive }
}

test('folders of the system are opened one by one, and each gets an answer', async () => {
  const { state, waiting, completed, openSession, arrive } = start()
  waiting.push({ id: 1, path: '/one' })
  await vi.waitFor(() => expect(completed).toHaveLength(1))
  // The second ring can come while the first batch is still being worked on, and ids 2 to 5 must
  // still be answered in order.
  arrive({ id: 2, error: '请一次只拖入一个文件夹。' }, { id: 3, path: '/bad' })
  arrive({ id: 4, path: '/full' }, { id: 5, path: '/five' })
  await vi.waitFor(() => expect(completed).toHaveLength(5))
  expect(completed).toEqual([
    [1, undefined],
    [2, '请一次只拖入一个文件夹。'],
    [3, 'x'.repeat(16_384)],
    [4, '磁盘已满。'],
    [5, undefined],
  ])
  expect(openSession).toHaveBeenLastCalledWith('in /five')

  state.set('disconnected')
  arrive({ id: 6, path: '/six' })
  // A full timer turn lets pending promise callbacks run, so a launch taken despite the lost
  // connection would have left the queue by now.
  await new Promise((resolve) => setTimeout(resolve))
  expect(waiting).toHaveLength(1)
  state.set('connected')
  await vi.waitFor(() => expect(openSession).toHaveBeenLastCalledWith('in /six'))
})

test('a page that goes while it opens a folder says so', async () => {
  const { completed, create, openSession, remove, waiting } = start()
  const made = Promise.withResolvers<{ workspaceId: string }>()
  create.mockReturnValueOnce(made.promise)
  waiting.push({ id: 1, path: '/one' })
  await vi.waitFor(() => expect(create).toHaveBeenCalled())
  // The workspace is still being made here. The abort is noticed once create resolves, and the
  // launch is still answered although the page has gone.
  remove()
  made.resolve({ workspaceId: '/one' })
  await vi.waitFor(() =>
    expect(completed).toEqual([[1, 'Workspace opening interrupted; please drop the folder again.']]),
  )
  expect(openSession).not.toHaveBeenCalled()
})

test('a page that did not start whole opens none', async () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const { waiting } = start(async () => {
    throw new Error('one is missing')
  })
  waiting.push({ id: 1, path: '/one' })
  await vi.waitFor(() => expect(logged).toHaveBeenCalledOnce())
  expect(logged.mock.lastCall![0]).toBe('Native folder-open client initialization failed')
  // The launch was not taken from the queue, because the bridge is not touched before the loader
  // has succeeded.
  expect(waiting).toHaveLength(1)
})
