/*
 * Starts real desktops and checks who gets an answer from the host's web server and what the open
 * page learns from it. The first test sends raw requests from outside, with the origin, paths and
 * cookie that `door` takes from the running host, and collects whatever was let through. The other
 * two work from inside the page: one compares the session route's answers under three
 * environments, the other switches a plugin off and on and watches the page follow.
 */
import { request } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { type Desktop, machine } from './desktop.ts'

/** Asks the host's web server as any program of this machine can. */
function ask(origin: string, path: string, method: string, headers: Record<string, string>, body = '') {
  // http.request sends the Host header that it is given, which the case of another name depends
  // on.
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const sent = request(`${origin}${path}`, { method, headers }, async (answer) => {
      // The plugin graph never ends; its status is all that counts here.
      const isStream = answer.headers['content-type'] === 'text/event-stream'
      // Reading an endless stream to its end would never settle the promise, so the status is
      // handed over with no text and the stream is torn down afterwards.
      resolve({ status: answer.statusCode!, text: isStream ? '' : await text(answer) })
      if (isStream) answer.destroy()
    })
    sent.on('error', reject)
    sent.end(body)
  })
}

/** The paths beside the host's own door, and the address and cookie of the page that was let in. */
async function door(desktop: Desktop) {
  const { origin, paths, url } = await desktop.run(({ ctx }) => {
    const { origin, paths } = ctx.webServer
    return { origin, paths, url: ctx.connection.authenticatedUrl(`${origin}/`) }
  })
  // Keeps only the name and value of the cookie: `a=b; Path=/` becomes `a=b`, which is what a
  // Cookie header takes.
  const cookie = (await fetch(url)).headers.get('set-cookie')!.split(';')[0]!
  return { origin, paths, cookie }
}

test('no private route answers a stranger: another user, another site, another name of this machine', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  const { origin, paths, cookie } = await door(desktop)
  // With an empty list of paths the loops below would check nothing and still find nobody
  // admitted.
  expect(paths.length).toBeGreaterThan(2)
  const json = { 'content-type': 'application/json' }
  // Each case differs from the admitted page in one point: the cookie is absent or has the right
  // name with a wrong value, the origin is foreign or absent, or the Host header names another
  // machine.
  const strangers: [string, Record<string, string>][] = [
    ['another user', { origin }],
    ['another user who guesses', { origin, cookie: `${cookie.split('=')[0]}=guess` }],
    ['another site', { origin: 'http://127.0.0.1:1', cookie }],
    ['another name', { origin, cookie, host: 'evil.example' }],
    ['no origin', { cookie }],
  ]
  // Collected rather than asserted one by one, so that a failure shows every route concerned at
  // once.
  const admitted: string[] = []
  for (const path of paths) {
    for (const method of ['GET', 'POST', 'PUT']) {
      for (const [who, headers] of strangers) {
        const { status } = await ask(origin, path, method, { ...json, ...headers })
        // Only 403 and 405 count as a refusal. A 404 or a 500 would land in the list as well.
        if (status !== 403 && status !== 405) admitted.push(`${who}: ${method} ${path} ${status}`)
      }
    }
    // A read with the headers of a page of the same origin, but without its cookie. Here 405 is
    // not enough: the route has to answer 403.
    const { status } = await ask(origin, path, 'GET', {
      origin,
      'sec-fetch-site': 'same-origin',
      referer: `${origin}/`,
    })
    if (status !== 403) admitted.push(`another user: GET ${path} ${status}`)
    // The body is a valid JSON string of 100,002 characters, sent with the right origin and
    // cookie, so neither its syntax nor a missing sign-in can explain a refusal.
    const long = await ask(origin, path, 'POST', { ...json, origin, cookie }, `"${'x'.repeat(100_000)}"`)
    // Without a body to read, the wish alone counts.
    if (long.status < 400 && !path.endsWith('workbench-session')) admitted.push(`a long body: ${path} ${long.status}`)
  }
  // Every browser says more of a read than that, whatever site it comes from.
  expect(admitted).toEqual(['no origin: GET /api/velquarin-site-git 200'])
  // The page itself is still served.
  expect((await ask(origin, '/api/desktop/plugins/events', 'GET', { origin, cookie })).status).toBe(200)
})

test('the web application knows who is signed in, or the page hears that it does not', async () => {
  const account = { VELQUARIN_ACCOUNT_ID: 'someone', VELQUARIN_GATEWAY_API_KEY: 'a key' }
  const { start } = machine(account)
  const answers: Record<string, string> = {}
  // The same machine is started once for each case, with only the differing variables given to
  // start, and is stopped before the next round.
  for (const [name, more] of Object.entries({
    'signed in': {},
    'signed out': { VELQUARIN_ACCOUNT_ID: '' },
    // Browsers keep no cookie for frames of other sites that comes without encryption.
    'no encryption': { VELQUARIN_BASE_URL: 'http://127.0.0.1:9' },
  })) {
    const desktop = await start(more)
    await desktop.healthy()
    // The request is made by the page itself and comes back as one string of status and text, so a
    // single comparison covers both.
    answers[name] = await desktop.run(
      ({ page }) =>
        page()!.runScript<string>(
          `fetch('/api/velquarin-workbench-session', { method: 'POST' }).then(async (answer) => answer.status + ' ' + (await answer.text()))`,
        ) as Promise<string>,
    )
    await desktop.stop()
  }
  expect(answers).toEqual({
    'signed in': '200 {"ready":true}',
    'signed out': '401 {"ready":false}',
    'no encryption': '500 {"error":"workbench session preparation failed"}',
  })
})

test('a plugin that is switched off leaves the open page, and comes back', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  const shown = () =>
    desktop.run(({ page }) => page()!.runScript<boolean>(`!!document.querySelector('[data-composer-card]')`))
  const toggle = (disabled: boolean) =>
    desktop.run(({ ctx }, off) => {
      const row = ctx.loader.entries.find(({ id }) => id === 'ui-conversation')!
      return ctx.loader.setDisabled(row, off)
    }, disabled)
  // The composer has to be there first. Otherwise its absence after the switch could just mean
  // that the page was not drawn yet.
  await vi.waitFor(async () => expect(await shown()).toBe(true))
  await toggle(true)
  await vi.waitFor(async () => expect(await shown()).toBe(false))
  await toggle(false)
  await vi.waitFor(async () => expect(await shown()).toBe(true))
})
