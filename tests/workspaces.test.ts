/*
 * Follows folders on their way to becoming the workspace of a new conversation: by drop, by
 * hand-over from the system, and by choosing again after a move. What counts is what the page
 * shows, read by scripts run in it. The last test is about the process beneath: file access must
 * go on while several files do not answer.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { type Desktop, drop, machine } from './desktop.ts'
import { posixTest } from './posix-test.ts'

/**
 * The source runs in the page and travels as text; without a main window the result is undefined.
 */
const script = <T>(desktop: Desktop, source: string) =>
  desktop.run(({ page }, text) => page()?.runScript<T>(text), source) as Promise<T | undefined>

/** Waits until a new conversation works in the folder. */
const worksIn = (desktop: Desktop, folder: string) =>
  vi.waitFor(async () => expect(await script(desktop, `document.querySelector('.kvr-choice')?.title`)).toBe(folder))

test('folders become workspaces however they come; one that was moved is found again', async () => {
  const { home, hostHome, start } = machine()
  const folder = (name: string) => path.join(home, name)
  for (const name of ['dropped', 'launched', 'bin']) mkdirSync(folder(name))
  writeFileSync(folder('file'), '')
  const desktop = await start()
  await desktop.healthy()
  await worksIn(desktop, path.join(hostHome, 'workspaces', 'default'))

  const target = '[data-kvr-workspace-drop-target]'
  await drop(desktop, target, folder('file'))
  expect(await script(desktop, `document.querySelector('${target} [role=alert]').innerText`)).toBe(
    'Drop exactly one folder',
  )
  await drop(desktop, target, folder('dropped'))
  await worksIn(desktop, folder('dropped'))
  // Only macOS and Windows hand folders over.
  await desktop.run(({ ctx }, launched) => {
    const { folderOpen } = ctx.desktopRuntime as unknown as { folderOpen: { enqueue(paths: string[]): void } }
    folderOpen.enqueue([launched])
  }, folder('launched'))
  await worksIn(desktop, folder('launched'))

  renameSync(folder('launched'), folder('moved'))
  // Takes the place of the folder dialog: it prints the moved folder's path as if the user had
  // chosen it.
  writeFileSync(path.join(folder('bin'), 'zenity'), `#!/bin/sh\necho '${folder('moved')}'\n`, { mode: 0o755 })
  await desktop.run((_inside, bin) => {
    // Put in front, so this zenity is found before an installed one.
    process.env.PATH = `${bin}:${process.env.PATH}`
    process.env.DISPLAY ||= ':0'
  }, folder('bin'))
  await script(desktop, `dispatchEvent(new Event('focus'))`)
  await vi.waitFor(async () => {
    const button = `document.querySelector('.kvrDesktopMissingWorkspace button')`
    // The block's last expression is its result: false while the button is missing, which makes
    // waitFor try again, and true once it was clicked. The braces also keep const local, as a
    // second try would otherwise declare it twice.
    expect(await script(desktop, `{ const button = ${button}; button?.click(); !!button }`)).toBe(true)
  })
  await worksIn(desktop, folder('moved'))
})

posixTest('a few files that never answer, as on drives that are gone, keep nobody from all others', async () => {
  const { home, start } = machine()
  // Whoever opens a pipe waits for its other end.
  const pipes = Array.from({ length: 8 }, (_, index) => path.join(home, `pipe${index}`))
  // Eight pipes are twice the four threads that Node's pool has by default. Each open for reading
  // holds a thread until a writer comes.
  execFileSync('mkfifo', pipes)
  const desktop = await start()
  await desktop.healthy()
  const found = await desktop.run(async (_inside, files) => {
    // The function is rebuilt from its source in the main process, where this module's imports do
    // not exist.
    const { constants, promises, openSync } = process.getBuiltinModule('node:fs')
    const opened = files.map((file) => promises.open(file))
    const late = new Promise((resolve) => setTimeout(resolve, 5000, 'late'))
    // With every thread held, stat could not begin, and after five seconds 'late' would win.
    const answer = await Promise.race([promises.stat('/').then(() => 'found'), late])
    // Opening for reading and writing does not block on a pipe and gives the waiting open its
    // other end. It is synchronous, so it needs no pool thread; without it the next line would
    // wait forever.
    for (const file of files) openSync(file, constants.O_RDWR)
    for (const file of await Promise.all(opened)) await file.close()
    return { answer, inherited: process.env.UV_THREADPOOL_SIZE }
  }, pipes)
  // The pool size in the environment must equal the test's own, so a setting made for the
  // application does not pass on to programs it starts.
  expect(found).toEqual({ answer: 'found', inherited: process.env.UV_THREADPOOL_SIZE })
})
