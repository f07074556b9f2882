import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { ClientGraph } from '@kestrove-ai/kvr-client'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import type { Browser } from 'playwright'
import { chromium } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'

const frame = `{ inject: ['slots'], apply(ctx) { ctx.slots.register({ name: 'root' }, () => 'the frame') } }`
const fallback = `{ inject: ['slots'], apply(ctx) { ctx.slots.register({ name: 'root', priority: 1000 }, () => '…') } }`

let browser: Browser
let host: Context
let dir: string
let graph: ClientGraph

beforeAll(async () => {
  dir = await mkdtemp(path.join(tmpdir(), 'kvr-page-'))
  host = new Context('host')
  await host.plugin(WebServer)
  host.webServer.register({ kind: 'exact', path: '/', handler: (_, response) => host.webServer.serveIndex(response) })
  host.on('webserver/index-inject', (rows) => {
    rows.push({ kind: 'global', name: '__KVR_CLIENT_GRAPH__', value: graph })
    for (const { url } of graph.modules) rows.push({ kind: 'module', url })
  })
  browser = await chromium.launch({
    executablePath: process.env.KVR_CHROMIUM ?? '/usr/bin/chromium',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
})

afterAll(async () => {
  await browser?.close()
  await host?.fiber.dispose()
  await rm(dir, { recursive: true, force: true })
})

/** The index page of a host with these page modules; one without a body has no script. */
async function open(modules: Record<string, string | undefined>, page?: Awaited<ReturnType<Browser['newPage']>>) {
  const rows = Object.entries(modules).map(async ([name, exports]) => {
    const file = path.join(dir, `${name}.js`)
    if (exports) await writeFile(file, `__ModuleLoader__.load({ id: '${name}', factory: () => (${exports}) })`)
    return { name, row: name, url: exports ? host.webServer.addressOf(file) : '/missing.js', inject: [] }
  })
  graph = { modules: await Promise.all(rows) }
  const shown = page ?? (await browser.newPage({ colorScheme: 'dark' }))
  await shown.goto(host.webServer.origin)
  return shown
}

const isDark = () => document.body.hasAttribute('data-qz-dark-theme')

test('the boot page makes way for the frame, and starts in the colours of the last page', async () => {
  const page = await open({ fallback, frame })
  await page.waitForFunction(() => !document.querySelector('[data-kvr-boot]'))
  expect(await page.textContent('#root')).toBe('the frame')
  expect(await page.evaluate(isDark)).toBe(true)

  await page.evaluate(() => {
    document.documentElement.dataset.qzThemeSource = 'light'
  })
  await page.waitForFunction(() => localStorage.length > 0)
  await open({ frame }, page)
  expect(await page.evaluate(isDark)).toBe(false)
})

test('a script that can’t be read takes no other one with it', async () => {
  const page = await open({ broken: 'not a program', frame })
  await page.waitForFunction(() => !document.querySelector('[data-kvr-boot]'))
  expect(await page.textContent('#root')).toBe('the frame')
})

test('without a frame the boot page says which plugins failed', async () => {
  const page = await open({ fallback, gone: undefined })
  const title = page.locator('[data-kvr-boot] div', { hasText: /^Failed to load plugins$/ }).last()
  await title.waitFor()
  expect(await title.locator('..').locator('li').allTextContents()).toEqual(['gone: cannot load /missing.js'])
  const name = page.locator('[data-kvr-boot] > :first-child > :first-child')
  expect(await name.textContent()).toBe('VANTREL')
})

test('a package brings parts in files of their own, which share what runs already', async () => {
  const load = (id: string, body: string) => `__ModuleLoader__.load({ id: '${id}', factory(require) { ${body} } });`
  await mkdir(path.join(dir, 'later'), { recursive: true })
  await writeFile(path.join(dir, 'later', 'part-1.js'), load('later/part-1.js', "return require('later/common-1.js')"))
  const apply = "async () => { document.title = String(common === (await require.later('later/part-1.js'))) }"
  const common = load('later/common-1.js', 'return {}')
  const file = path.join(dir, 'parted.js')
  await writeFile(
    file,
    common + load('parted', `const common = require('later/common-1.js'); return { apply: ${apply} }`),
  )
  graph = { modules: [{ name: 'parted', row: 'parted', url: host.webServer.addressOf(file), inject: [] }] }
  const page = await browser.newPage()
  await page.goto(host.webServer.origin)
  await page.waitForFunction(() => document.title === 'true')
})
