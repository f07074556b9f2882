import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Desktop, machine } from './desktop.ts'

/** A start whose page gets its scripts only when they are let through. */
async function startSlowly(environment: NodeJS.ProcessEnv = {}) {
  const desktop = await machine(environment).start()
  await desktop.booting()
  await desktop.run(({ ctx }) => {
    const scripts = Promise.withResolvers<void>()
    Object.assign(globalThis, { letThrough: scripts.resolve })
    ctx.webServer.register({
      kind: 'exact',
      path: '/late.js',
      handler: async (_, response) => {
        await scripts.promise
        response.writeHead(200, { 'content-type': 'text/javascript' }).end()
      },
    })
    ctx.on('webserver/index-inject', (rows) => {
      // Scripts of this kind run in order, and this is the first.
      const text = `document.write('<script defer src="/late.js"></script>')`
      rows.push({ kind: 'script', placement: 'head', text })
    })
  })
  const letThrough = () => desktop.run(() => (globalThis as unknown as { letThrough(): void }).letThrough())
  return { desktop, letThrough }
}

const script = <T>(desktop: Desktop, source: string) =>
  desktop.run(({ page }, text) => page()?.runScript<T>(text), source)

const send = (desktop: Desktop, method: string, details: Record<string, unknown>) =>
  desktop.run(
    async ({ page }, method, details) => {
      const { debugger: input } = page()!
      if (!input.attached) await input.attach()
      await input.send(method, details)
    },
    method,
    details,
  )

async function type(desktop: Desktop, text: string) {
  for (const key of text) {
    await send(desktop, 'Input.dispatchKeyEvent', { type: 'keyDown', key, text: key })
    await send(desktop, 'Input.dispatchKeyEvent', { type: 'keyUp', key })
  }
}

const compose = (desktop: Desktop, text: string) =>
  send(desktop, 'Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

/** Nobody types into a window that isn't there, and the browser drops the keys of a page that has drawn nothing. */
const canType = (desktop: Desktop) =>
  vi.waitFor(async () => {
    const shows = await desktop.run(({ windows }) => windows().some((window) => window.visible))
    const takesKeys = `performance.getEntriesByName('first-contentful-paint').length`
    expect([shows, await script(desktop, takesKeys)]).toEqual([true, 1])
  })

const focusedText = (desktop: Desktop) =>
  script<string[]>(
    desktop,
    `{ const { ariaLabel, placeholder, value } = document.activeElement; [ariaLabel || placeholder, value] }`,
  )

test('what a user types before the page has its scripts is in the message, with a word that was being composed', async () => {
  const { desktop, letThrough } = await startSlowly()
  await canType(desktop)
  await type(desktop, 'Dear Ada, ')
  await compose(desktop, 'ni hao')
  await letThrough()
  await desktop.healthy()
  await compose(desktop, 'ni hao ma')
  await send(desktop, 'Input.insertText', { text: '你好吗' })
  await type(desktop, '?')
  await vi.waitFor(async () => expect(await focusedText(desktop)).toEqual(['Message', 'Dear Ada, 你好吗?']))
})

test('a sign-in takes over what was typed before it came, but never as a password', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  const { desktop, letThrough } = await startSlowly({ VELQUARIN_BASE_URL: services.url })
  await canType(desktop)
  const { username } = DEMO_ACCOUNT
  await type(desktop, username.slice(0, 2))
  // A Chinese keyboard offers words for the letters of a name, until its user takes the letters themselves.
  await compose(desktop, username.slice(2))
  await letThrough()
  await desktop.healthy()
  await vi.waitFor(async () =>
    expect(await script(desktop, `!!document.querySelector('.kvrVlqLogin input')`)).toBe(true),
  )
  await send(desktop, 'Input.insertText', { text: username.slice(2) })
  await vi.waitFor(async () => expect(await focusedText(desktop)).toEqual(['请输入账号', username]))
  const fields = `[...document.querySelectorAll('input:not([type=checkbox]), textarea')].map(({ value }) => value)`
  expect((await script<string[]>(desktop, fields))?.filter(Boolean)).toEqual([username])
})
