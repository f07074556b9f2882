import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { hostWithPage, said } from '../common/test-page.ts'
import { directoryStatus, directoryStatuses, handleDesktopWorkspaceActionsRequest } from './workspace-actions-route.ts'

test('the page learns which folders are there, and opens them by their workspace', async () => {
  const folder = testFolder({ 'file.exe': '', 'here/a': '' })
  // What is behind a link to itself can't be said.
  symlinkSync('loop', path.join(folder, 'loop'))
  const opened: string[] = []
  const workspaces = {
    here: 'here',
    gone: 'gone',
    replaced: 'file.exe',
    below: 'file.exe/a',
    odd: 'here',
    loop: 'loop',
  }
  const listWorkspaces = () =>
    Object.entries(workspaces).map(([workspaceId, name]) => ({ workspaceId, path: path.join(folder, name) }))
  const send = await hostWithPage({
    '/actions': (...asked) =>
      handleDesktopWorkspaceActionsRequest(...asked, {
        listWorkspaces,
        openFolder: async (target) => {
          if (opened.push(path.basename(target)) > 2) throw new Error('could not open workspace folder')
        },
      }),
  })
  const ask = (action: string, workspaceId?: unknown) => said(send('/actions', 'POST', { action, workspaceId }))
  const status = ['available', 'missing', 'missing', 'missing', 'available', 'unavailable']
  const directories = listWorkspaces().map((workspace, index) => ({ ...workspace, status: status[index] }))
  expect(await ask('check-directories')).toEqual([200, { directories }])
  expect(await ask('check-directory', 'gone')).toEqual([200, { directories: [directories[1]] }])
  for (const id of ['here', 'loop']) expect(await ask('open-folder', id)).toEqual([200, { opened: true }])
  const refused = [400, { error: 'could not open workspace folder' }]
  expect(await ask('open-folder', 'odd')).toEqual(refused)
  // A program that stands where the folder was is not started.
  expect(await ask('open-folder', 'replaced')).toEqual(refused)
  expect(opened).toEqual(['here', 'loop', 'here'])

  expect(await ask('open-folder', 'nobody')).toEqual([404, { error: 'workspace not found' }])
  for (const id of [undefined, '', 'a.b', 'x'.repeat(129), 1])
    expect(await ask('open-folder', id)).toEqual([400, { error: 'invalid workspace action' }])
  expect(await ask('delete', 'here')).toEqual([400, { error: 'invalid workspace action' }])
})

test('a folder on a network that is gone is given up, and keeps one look waiting however often somebody asks', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const answer = Promise.withResolvers<{ isDirectory(): boolean }>()
  const look = vi.fn(() => answer.promise)
  const ask = () => directoryStatus({ workspaceId: 'a', path: '/network' }, look)
  for (let time = 0; time < 3; time += 1) {
    const asked = ask()
    await vi.advanceTimersByTimeAsync(4000)
    expect((await asked).status).toBe('unavailable')
  }
  expect(look).toHaveBeenCalledOnce()
  answer.resolve({ isDirectory: () => true })
  expect((await ask()).status).toBe('available')
})

test('drives that are gone keep one look each waiting, and all folders elsewhere are looked at', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const answers: (() => void)[] = []
  // The system may know the top folder of a drive still, and nothing that lies there.
  const silent = /^\/home\/li\/(nas|photos|remembered\/.)/
  let isBack = false
  const look = async (path: string) => {
    if (!isBack && silent.test(path)) await new Promise<void>((resolve) => answers.push(resolve))
    if (path.endsWith('/removed')) throw Object.assign(new Error(), { code: 'ENOENT' })
    return { isDirectory: () => true }
  }
  const ask = async (...names: string[]) => {
    const asked = directoryStatuses(
      names.map((name) => ({ workspaceId: name, path: `/home/li/${name}` })),
      look,
    )
    await vi.advanceTimersByTimeAsync(4500)
    return (await asked).map(({ status }) => status)
  }
  const askAll = () => ask('nas/1', 'nas/2', 'nas/3/removed', 'photos', 'photos/1', 'here', 'removed')
  const gone = Array(5).fill('unavailable')
  expect([await askAll(), await askAll()]).toEqual(Array(2).fill([...gone, 'available', 'missing']))
  expect(answers).toHaveLength(2)

  const remembered = Array.from({ length: 20 }, (_, index) => `remembered/${index}`)
  expect(await ask(...remembered, 'here')).toEqual([...Array(20).fill('unavailable'), 'available'])
  expect(answers).toHaveLength(6)

  isBack = true
  for (const answer of answers) answer()
  const back = ['available', 'available', 'missing', 'available', 'available', 'available', 'missing']
  expect(await askAll()).toEqual(back)
})

test('a drive that is slow at every folder has no more time than the page, and the others do not wait for it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const look = async (path: string) => {
    const takesMs = { nas: 900, far: 1500 }[path.split('/')[1]!] ?? 0
    await new Promise((resolve) => setTimeout(resolve, takesMs))
    return { isDirectory: () => true }
  }
  const workspaces = ['/nas/a/b/c', '/far/a/b/c', '/here/a/b/c'].map((path) => ({ workspaceId: path, path }))
  const asked = directoryStatuses(workspaces, look)
  await vi.advanceTimersByTimeAsync(4500)
  expect((await asked).map(({ status }) => status)).toEqual(['available', 'unavailable', 'available'])
})

test('whoever asks while others do hears the same', async () => {
  const look = async (path: string) => {
    await new Promise(setImmediate)
    if (path.startsWith('/removed')) throw Object.assign(new Error(), { code: 'ENOENT' })
    return { isDirectory: () => true }
  }
  const workspaces = ['/removed/1', '/kept', '/removed/2'].map((path) => ({ workspaceId: path, path }))
  const answers = await Promise.all([1, 2, 3].map(() => directoryStatuses(workspaces, look)))
  for (const answer of answers) expect(answer.map(({ status }) => status)).toEqual(['missing', 'available', 'missing'])
})
