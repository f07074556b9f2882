/*
 * Drives the client page in a real Chromium against a host that runs inside the test process.
 * Plugins are given as source text: `open` writes each one to the temporary directory, lists it in
 * `graph` and loads the index page. The index listener reads `graph` when it runs, so the variable
 * has to be set before the page navigates. Browser, host and directory are shared by the tests,
 * while a page keeps its own storage unless a test hands it to `open` again.
 */
import { execFile } from 'node:child_process'
import { cp, mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import type { ClientGraph } from '@kestrove-ai/kvr-client'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import type { Browser } from 'playwright'
import { chromium } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'

/**
 * No priority counts as 0, which is below 1000, so `hasFrame` takes this entry for a frame. The
 * same entry at exactly 1000, as in `fallback`, only stands in, and the boot page stays.
 */
const frame = `{ inject: ['slots'], apply(ctx) { ctx.slots.register({ name: 'root' }, () => 'the frame') } }`
const fallback = `{ inject: ['slots'], apply(ctx) { ctx.slots.register({ name: 'root', priority: 1000 }, () => '…') } }`
/** A frame with a field that takes over what was typed. */
const composer = `{
  inject: ['slots'],
  apply(ctx) {
    const { useEffect, createElement } = require('react')
    const { giveLetters } = require('@kestrove-ai/kvr-client-ui-primitives')
    ctx.slots.register({ name: 'root' }, () => {
      useEffect(() => giveLetters(document.querySelector('#message')), [])
      return createElement('textarea', { id: 'message' })
    })
  }
}`

let browser: Browser
let host: Context
let dir: string
let graph: ClientGraph

beforeAll(async () => {
  dir = await mkdtemp(path.join(tmpdir(), 'kvr-page-'))
  host = new Context('host')
  await host.plugin(WebServer)
  host.webServer.register({ kind: 'exact', path: '/', handler: (_, response) => host.webServer.serveIndex(response) })
  // It closes over the variable, not over a value, so a test decides what the next load gets by
  // assigning `graph`.
  host.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: '__KVR_CLIENT_GRAPH__', value: graph })
    for (const { url } of graph.modules) rows.push({ kind: 'module', url })
  })
  // Chromium refuses to start as root with its sandbox on. Windows has no `getuid`, hence the
  // optional call.
  browser = await chromium.launch({
    executablePath: process.env.KVR_CHROMIUM ?? '/usr/bin/chromium',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
})

// The optional calls let a failed setup show its own error, and not a second one from here.
afterAll(async () => {
  await browser?.close()
  await host?.fiber.dispose()
  await rm(dir, { recursive: true, force: true })
})

/** The index page of a host with these page modules; one without a body has no script. */
async function open(modules: Record<string, string | undefined>, page?: Awaited<ReturnType<Browser['newPage']>>) {
  const rows = Object.entries(modules).map(async ([name, exports]) => {
    const file = path.join(dir, `${name}.js`)
    // The body becomes the expression that the factory returns, and it starts on the first line of
    // the script. Line numbers in expected messages therefore count from the body's own first
    // line.
    if (exports) await writeFile(file, `__ModuleLoader__.load({ id: '${name}', factory: (require) => (${exports}) })`)
    return { name, row: name, url: exports ? host.webServer.addressOf(file) : '/missing.js', inject: [] }
  })
  graph = { modules: await Promise.all(rows) }
  // `browser.newPage` opens a context of its own, so storage starts empty. A page that is passed
  // in keeps its storage and colour scheme from the load before.
  const shown = page ?? (await browser.newPage({ colorScheme: 'dark' }))
  await shown.goto(host.webServer.origin)
  return shown
}

/**
 * Runs in the page through `evaluate`, so it can't use variables of the test.
 */
const isDark = () => document.body.hasAttribute('data-qz-dark-theme')

test('the boot page makes way for the frame, and starts in the colours of the last page', async () => {
  const page = await open({ fallback, frame })
  await page.waitForFunction(() => !document.querySelector('[data-kvr-boot]'))
  expect(await page.textContent('#root')).toBe('the frame')
  // Nothing is stored yet, so this comes from the dark colour scheme that `open` asks for.
  expect(await page.evaluate(isDark)).toBe(true)

  await page.evaluate(() => {
    document.documentElement.dataset.qzThemeSource = 'light'
  })
  // The theme has to be in storage before the page navigates away.
  await page.waitForFunction(() => localStorage.length > 0)
  // The browser still prefers dark, so a light start can only come from what was stored.
  await open({ frame }, page)
  expect(await page.evaluate(isDark)).toBe(false)
})

test('who types before the scripts have come finds it in the message, with the word that was being composed', async () => {
  const page = await browser.newPage()
  // Holds back the page's script until the test has typed.
  const scripts = Promise.withResolvers<void>()
  await page.route('**/page.js', async (route) => {
    await scripts.promise
    await route.continue()
  })
  // Not awaited yet: navigation ends with the load event, which the held script delays.
  const opened = open({ composer }, page)
  await page.waitForSelector('[data-early-letters]:focus', { state: 'attached' })
  // The browser takes no key before it has drawn something.
  await page.waitForFunction(() => performance.getEntriesByName('first-contentful-paint').length > 0)
  await page.keyboard.type('Dear Ada,')
  // The value expected below has no line break, so this key must leave nothing behind.
  await page.keyboard.press('Enter')
  const input = await page.context().newCDPSession(page)
  // An open composition can't be made with `keyboard`, so it goes through the DevTools protocol.
  // "ni hao" has 6 characters, which puts the caret at its end.
  await input.send('Input.imeSetComposition', { text: 'ni hao', selectionStart: 6, selectionEnd: 6 })
  scripts.resolve()
  await opened
  const message = page.locator('#message')
  // While a word is being composed the field gets nothing, not even the letters already finished.
  expect(await message.inputValue()).toBe('')
  // Ends the composition: the final text takes the place of "ni hao".
  await input.send('Input.insertText', { text: '你好' })
  await expect.poll(() => message.inputValue()).toBe('Dear Ada,你好')
  // Shows that the focus has moved to the field too.
  await page.keyboard.type('!')
  expect(await message.inputValue()).toBe('Dear Ada,你好!')
})

// The first body is no valid expression, so its script doesn't parse. The second one closes its
// own `load` call early and opens another under the id `frame`; the rest of the template then
// closes that one.
test.each([
  ['can’t be read', 'not a program'],
  [
    'uses the name of another',
    `{ apply() {} }) }); __ModuleLoader__.load({ id: 'frame', factory: () => ({ apply() {} }`,
  ],
])('a script that %s takes no other one with it', async (_, other) => {
  const page = await open({ frame, other })
  await page.waitForFunction(() => !document.querySelector('[data-kvr-boot]'))
  expect(await page.textContent('#root')).toBe('the frame')
})

test('the host hears once why parts of the page can’t be drawn', async () => {
  // The title serves as the record: each report adds its first line to it. Both entries of `row`
  // throw the same error, so a second report would put "tea" there twice.
  const faulty = `{
    inject: ['slots'],
    apply(ctx) {
      ctx.provide('remote.pageFaults', { report: (fault) => (document.title += fault.split('\\n')[0]) })
      const fail = () => { throw new Error('no tea') }
      ctx.slots.register({ name: 'root', children: { row: { kind: 'list', scope: 'root' } } }, (p) => p.renderSlot('row'))
      for (const id of ['a', 'b']) ctx.slots.register({ name: 'row', id }, fail)
    },
  }`
  const page = await open({ faulty })
  // Waits for the second alert, so that both entries have failed before the title is read.
  await page.locator('[role=alert]').nth(1).waitFor()
  expect(await page.title()).toMatch(/row a: Error: no tea$/)
  expect(await page.title()).not.toMatch(/tea.*tea/)
})

test('without a frame the boot page says which plugins failed, and where', async () => {
  const tired = `{ apply() {\n throw new Error('no') } }`
  const page = await open({ fallback, tired })
  // A surrounding element can match the same text, and the last match in document order is the
  // innermost.
  const title = page.locator('[data-kvr-boot] div', { hasText: /^Failed to load plugins$/ }).last()
  const reasons = async () => {
    await title.waitFor()
    return await title.locator('..').locator('li').allTextContents()
  }
  // `fallback` doesn't count as a frame, and an error that was thrown is reported without waiting
  // out the five seconds.
  expect(await reasons()).toEqual(['tired: no (tired.js:2)'])
  // Whoever can't see it hears of it, with the keyboard on the way out.
  await page.getByRole('alert').waitFor()
  await page.locator(':focus', { hasText: 'Reload' }).waitFor()
  // Now each script comes by itself.
  await open({ fallback, gone: undefined, tired, odd: '\n?' }, page)
  expect(await reasons()).toEqual([
    'gone: cannot load /missing.js',
    'tired: no (tired.js:2)',
    "odd: Uncaught SyntaxError: Unexpected token '?' (odd.js:2)",
  ])
  const name = page.locator('[data-kvr-boot] > :first-child > :first-child')
  expect(await name.textContent()).toBe('VANTREL')
})

test('a built package brings parts in files of their own, which share what runs already', async () => {
  const home = path.join(dir, 'parted')
  // `common.ts` is reached directly, through `part.ts` and through `inner.ts`. Its object is equal
  // to itself only if the built files share one copy. The last string looks like imports and must
  // come through the build unchanged.
  const files = {
    'platform/host/parted/package.json': `{ "name": "@x/parted", "exports": { "./client": { "types": "./client.ts", "default": "./lib/client.js" } } }`,
    'platform/host/parted/client.ts': `
      import css from './client.css'
      import { common } from './common.ts'
      export async function apply() {
        const part = await import('./part.ts')
        const inner = await part.open()
        document.title = [part.common === common, inner.common === common, css, 'import("./a") require("./a")'].join()
      }`,
    'platform/host/parted/client.css': 'a { }',
    'platform/host/parted/common.ts': 'export const common = {}',
    'platform/host/parted/part.ts': `export { common } from './common.ts'; export const open = () => import('./inner.ts')`,
    'platform/host/parted/inner.ts': `export { common } from './part.ts'`,
  }
  for (const [name, text] of Object.entries(files)) {
    await mkdir(path.dirname(path.join(home, name)), { recursive: true })
    await writeFile(path.join(home, name), text)
  }
  // Relative to the working directory, so the tests have to run from the directory that holds
  // `scripts`.
  await cp('scripts', path.join(home, 'scripts'), { recursive: true })
  // A relative target would be resolved from the link's own place. On Windows a junction needs no
  // special rights; other systems ignore the type.
  await symlink(path.resolve('node_modules'), path.join(home, 'node_modules'), 'junction')
  // Rejects when the build exits with an error, so the test ends here and not in a timeout.
  await promisify(execFile)(process.execPath, [path.join(home, 'scripts', 'build.mjs'), 'parted'])

  const url = host.webServer.addressOf(path.join(home, 'platform/host/parted/lib/client.js'))
  graph = { modules: [{ name: '@x/parted', row: 'parted', url, inject: [] }] }
  const page = await browser.newPage()
  await page.goto(host.webServer.origin)
  // `apply` awaits two imports and sets the title last, which may be after navigation has ended.
  await page.waitForFunction(() => document.title.includes(','))
  expect(await page.title()).toBe('true,true,a { },import("./a") require("./a")')
})
