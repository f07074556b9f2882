/*
 * Kills the browser process under the desktop application and checks what the host makes of it: it
 * works on and starts another, gives up after repeated deaths, or lets it be when it is ending
 * anyway. `killBrowser` leaves a span without a page, so `ask` turns failures into undefined and
 * the tests poll until the new window answers.
 */
import { globSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { startSite } from '../src/browser/test-site.ts'
import { type Desktop, hasScreen, machine, startScreen } from './desktop.ts'

const site = startSite({ '/tea': '<title>Tea</title>' })

/**
 * Between two browsers there is no page, or the call breaks off along with the one that died. Both
 * give undefined, so whoever polls simply tries again.
 */
const ask = <Value>(desktop: Desktop, script: string) =>
  desktop.run(({ page }, source) => page()?.runScript<Value>(source), script).catch(() => undefined)

const shows = (desktop: Desktop, text: string) =>
  vi.waitFor(async () => expect(await ask(desktop, 'document.body.innerText')).toContain(text))

test.each([
  { place: 'on a screen', screen: startScreen },
  { place: 'in memory', screen: () => '' },
])('an agent works on while its window’s browser dies, and both are back with another one, $place', async (where) => {
  // The rows are told apart by their `screen` function. Without a screen the first one ends here,
  // before anything is started.
  if (!hasScreen && where.screen === startScreen) return
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const { start, userData } = machine({
    DISPLAY: await where.screen(),
    WAYLAND_DISPLAY: '',
    KVR_LLM_BASE_URL: endpoint.baseUrl,
    KVR_LLM_MODEL: 'scripted',
  })
  const desktop = await start()
  await desktop.healthy()
  const agentPages = () => desktop.run(({ ctx }) => ctx.desktopRuntime.agentBrowser.list())
  // `void` keeps the promise from being handed back, so `run` returns before the page is open and
  // its state is polled next.
  await desktop.run(({ ctx }, url) => void ctx.desktopRuntime.agentBrowser.open('talk', url), `${site.origin}/tea`)
  await vi.waitFor(async () => expect(await agentPages()).toMatchObject([{ title: 'Tea', status: 'ready' }]))
  // As part of the reply, this promise keeps the answer open while the browser is killed. It is
  // resolved only after the death, so the rest can't have been shown by the old window.
  const rest = Promise.withResolvers<string>()
  endpoint.reply({ text: ['The kettle', rest.promise] })
  const isReady = `document.activeElement?.matches('[data-composer-card] textarea')`
  await vi.waitFor(async () => expect(await ask(desktop, isReady)).toBe(true))
  await ask(desktop, `document.execCommand('insertText', false, 'Make tea')`)
  const enter = `new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true })`
  await ask(desktop, `document.activeElement.dispatchEvent(${enter})`)
  await shows(desktop, 'The kettle')

  desktop.killBrowser()
  await desktop.says('child process gone')
  rest.resolve(' is hot.')
  await shows(desktop, 'The kettle is hot.')
  const isInFront = () => desktop.run(({ page, windows }) => windows().find((one) => one.page === page())?.focused)
  await vi.waitFor(async () => expect(await isInFront()).toBe(true))
  await vi.waitFor(async () => expect(await agentPages()).toMatchObject([{ title: 'Tea', status: 'ready' }]))
  // One death leaves exactly one report.
  const reports = globSync(path.join(userData, 'exception-reports', 'desktop-*.json'))
  expect(reports).toHaveLength(1)
})

test('a browser that dies again and again ends in the recovery, which says so', async () => {
  const desktop = await machine({ DISPLAY: '', WAYLAND_DISPLAY: '' }).start()
  await desktop.healthy()
  // The page has to answer before the next kill, so that each one hits a browser that has come up.
  // Two deaths are made good; the third ends the application with code 1.
  for (const _ of ['first', 'second']) {
    desktop.killBrowser()
    await vi.waitFor(async () => expect(await ask(desktop, '1')).toBe(1))
  }
  desktop.killBrowser()
  expect(await desktop.exited).toBe(1)
  expect(desktop.output()).toMatch(/could not start\n[\s\S]*ended three times within a minute/)
})

test('an application that ends starts no browser in place of one that dies', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => {
    const { readFileSync } = process.getBuiltinModule('node:fs')
    // As long as plugins are loaded anew, the host and its window stay.
    const runExclusive = async (end: () => Promise<void>) => {
      // The wait leaves time for a new browser to appear. Then the kernel's list of child
      // processes is printed, and only after that may the application end.
      await new Promise((resolve) => setTimeout(resolve, 1000))
      const children = readFileSync(`/proc/self/task/${process.pid}/children`, 'utf8')
      process.stdout.write(`children: ${children.trim() || 'none'}`)
      await end()
    }
    // Provided before the quit is asked for, since `runExclusive` is what holds the end back while
    // the browser is killed.
    ctx.provide('hmr' as never, { runExclusive } as never)
    ctx.get('desktopRuntime')!.requestQuit(0)
  })
  desktop.killBrowser()
  expect(await desktop.exited).toBe(0)
  expect(desktop.output()).toContain('children: none')
})
