/*
 * Follows folders from a command line or a system event into the queue. Parser, queue and event
 * wiring are the real ones; only the application is a small object that passes events to its
 * listeners. Platform names are passed in, so Windows and macOS rules run on any system.
 */
import path from 'node:path'
import type { AppEvents } from 'desktop-webview'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { folderLaunchFromArgv, folderLaunchPaths, initialFolderLaunch } from './folder-launch.ts'
import { DesktopFolderOpenQueue } from './folder-open-queue.ts'
import { installNativeFolderOpen } from './native-folder-open.ts'

test('folders on a command line are told from options and their values, and no relaunch names them', () => {
  // `--disable-gpu` stands alone, so `Site` is a folder, while `--profile` takes `D:\value` with
  // it. `--a=b` already has its value, which leaves `..\b` as a folder. The empty argument is
  // dropped, and after the first `--` even `-x` and another `--` are folders.
  const argv = ['app.exe', '--disable-gpu', 'Site', '--profile', 'D:\\value', '--a=b', '..\\b', '', '--', '-x', '--']
  expect(folderLaunchFromArgv(argv, 'C:\\work', false, 'win32')).toEqual({
    paths: ['C:\\work\\Site', 'C:\\b', 'C:\\work\\-x', 'C:\\work\\--'],
    relaunchArgs: ['--disable-gpu', '--profile', 'D:\\value', '--a=b', '--'],
  })
  expect(folderLaunchFromArgv(['node', 'main.js', '/site'], '/', true, 'linux')).toEqual({
    paths: ['/site'],
    relaunchArgs: ['main.js'],
  })
  // Other systems have nothing to say there.
  const started = { arguments: ['node', 'main.js', '/site'], isDefaultApp: true }
  expect(initialFolderLaunch(started, 'linux')).toEqual({ paths: [], relaunchArgs: ['main.js', '/site'] })
})

test('one folder waits once, and one at a time is opened', () => {
  const queue = new DesktopFolderOpenQueue('win32')
  const heard = vi.fn()
  const stop = queue.subscribe(heard)
  // Three of five get in: the empty list is ignored and `c:\one` equals the waiting `C:\One`. The
  // pair becomes request 2, and `C:\two` still becomes 3, because only requests of a single folder
  // are compared.
  for (const paths of [[], ['C:\\One'], ['c:\\one'], ['C:\\one', 'C:\\two'], ['C:\\two']]) queue.enqueue(paths)
  expect(heard).toHaveBeenCalledTimes(3)
  stop()
  expect([queue.take(), queue.take()]).toEqual([{ id: 1, paths: ['C:\\One'] }, undefined])
  // The folder being opened counts as held too, so this adds nothing.
  queue.enqueue(['c:\\ONE'])
  expect(() => queue.complete(2)).toThrow('Invalid folder-open acknowledgement')
  queue.complete(1)
  // Evaluated from left to right: request 2 is taken and interrupted, the second interrupt finds
  // nothing, and 3 follows. Request 2 does not come back.
  expect([queue.take()?.id, queue.interrupt(), queue.interrupt(), queue.take()?.id]).toEqual([2, true, false, 3])
  queue.complete(3)
  expect([queue.take(), heard.mock.calls.length]).toEqual([undefined, 3])
})

/** The application as its system speaks to it. */
function application() {
  // Keeps one listener for each event name; the map's size later shows whether all were removed.
  const listeners = new Map<string, (event: any) => void>()
  const on = (name: string, listener: (event: any) => void) => {
    listeners.set(name, listener)
    return () => void listeners.delete(name)
  }
  const tell = <Name extends 'openFile' | 'secondInstance'>(name: Name, event: AppEvents[Name]) =>
    listeners.get(name)?.(event)
  return { on, once: on, arguments: ['/opt/app'], tell, listeners }
}

test('macOS hands over one by one what belongs together', () => {
  vi.useFakeTimers()
  const app = application()
  const queue = new DesktopFolderOpenQueue('darwin')
  const cancel = vi.fn()
  const remove = installNativeFolderOpen(app, queue, 'darwin', false)
  for (const folder of ['/a', '/b', '/c']) {
    app.tell('openFile', { path: folder, cancel })
    // Less than the 100 ms of the batch, so each folder restarts the wait. After `/c` another 50
    // ms are needed.
    vi.advanceTimersByTime(50)
  }
  expect(queue.take()).toBeUndefined()
  vi.advanceTimersByTime(50)
  expect([queue.take()?.paths, cancel.mock.calls.length]).toEqual([['/a', '/b', '/c'], 3])
  // Starts a new batch, which `remove` must drop before its timer fires.
  app.tell('openFile', { path: '/late', cancel })
  remove()
  vi.runAllTimers()
  vi.useRealTimers()
  // Clears the active request, which would otherwise make `take` return undefined even if `/late`
  // had been queued.
  queue.interrupt()
  expect([queue.take(), app.listeners.size]).toEqual([undefined, 0])
})

test('a second start hands its folders to the first one, on Windows alone', () => {
  const folder = testFolder({ 'site/file.txt': '' })
  const second = { arguments: ['app', '/site', '/file.txt', '/app'], workingDirectory: '/', cancel: vi.fn() }
  const found = ['/site', '/app']
  // `/file.txt` fails `exists`; `/app` passes it but is the application's own entry.
  expect(
    folderLaunchPaths({
      argv: second.arguments,
      cwd: '/',
      defaultApp: false,
      platform: 'linux',
      entryPaths: ['/app', ''],
      exists: (candidate) => found.includes(candidate),
    }),
  ).toEqual(['/site'])

  for (const platform of ['win32', 'linux']) {
    const app = application()
    const queue = new DesktopFolderOpenQueue(platform)
    installNativeFolderOpen(app, queue, platform, false)
    // A directory, a file and a missing path: only the first may get through. They are used in
    // place of the arguments.
    const folderPaths = [path.join(folder, 'site'), path.join(folder, 'site/file.txt'), path.join(folder, 'gone')]
    app.tell('secondInstance', { ...second, data: { folderPaths } })
    expect(queue.take()?.paths).toEqual(platform === 'win32' ? [path.join(folder, 'site')] : undefined)
  }
})
