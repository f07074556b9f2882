/*
 * Runs the real services and talks to them over HTTP, signed in as the demo account. One test
 * sends reports without a folder and reads them back at `/received`; the other sends feedback with
 * a folder and looks at the files instead, since those routes are then absent.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { DEMO_ACCOUNT, type ServicesOptions, startServices } from './index.ts'

const REPORTS = '/api/client-exception/reports/batch'
const FEEDBACK = '/api/site/v1/client/session-feedback'

async function start(options?: ServicesOptions) {
  const services = await startServices(options)
  const { accounts, url } = services
  const account = accounts.byPhone(DEMO_ACCOUNT.phone)!
  const { token } = accounts.signIn(account, accounts.organisations.of(account.id)[0]!.id)
  // Sets no content type, so `fetch` derives it from the body: a form gets its multipart boundary,
  // a string becomes plain text.
  const post = (where: string, body: BodyInit, signal?: AbortSignal) =>
    fetch(`${url}${where}`, { method: 'POST', headers: { authorization: `Bearer ${token}` }, body, signal })
  const read = async (what: string) => (await (await fetch(`${url}/received/${what}`)).json()).data
  return { ...services, post, read }
}

test('each report of a batch has its own outcome, and can be read', async () => {
  const { post, read, url, fail, close } = await start()
  onTestFinished(close)
  const good = { clientReportId: 'desktop-1', message: 'gone', snapshot: {} }
  const send = async (...reports: object[]) => (await post(REPORTS, JSON.stringify({ reports }))).json()
  expect((await send(good)).data.accepted).toEqual(['desktop-1'])
  // One batch covers three outcomes: a report already kept, a new one, and one that is well formed
  // but has no snapshot. The empty object in `good` counts as a snapshot.
  expect(await send(good, { ...good, clientReportId: 'desktop-2' }, { clientReportId: 'bare', message: '' })).toEqual({
    code: '0000',
    data: {
      accepted: ['desktop-2'],
      duplicated: ['desktop-1'],
      rejected: [{ clientReportId: 'bare', code: 'SNAPSHOT_REQUIRED', retryable: false }],
      retryable: [],
    },
  })
  // The arrays must have equal length, so this also shows that `bare` was not kept.
  expect(await read('exception-reports')).toMatchObject([good, { clientReportId: 'desktop-2' }])
  expect((await fetch(`${url}${REPORTS}`, { method: 'POST', body: '{}' })).status).toBe(401)

  // `breakOff` destroys the socket, which `fetch` reports as a failure, not as a status. The fault
  // is lifted before the next one is set.
  const mend = fail(REPORTS, { breakOff: true })
  await expect(send(good)).rejects.toThrow('fetch failed')
  mend()
  fail(REPORTS, { delayMs: 60_000 })
  await expect(post(REPORTS, '{}', AbortSignal.timeout(50))).rejects.toThrow('timeout')
})

test('feedback in a folder is kept with the log of its conversation, for the owner of the folder alone', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'services-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const { post, close, url } = await start({ folder })
  // Vitest runs these in reverse order, so the services close before their folder is removed.
  onTestFinished(close)
  const form = new FormData()
  for (const [name, value] of Object.entries({
    sessionId: 's',
    clientPlatform: 'linux',
    clientVersion: '1',
    text: '好',
  }))
    form.append(name, value)
  // Refused for want of `sessionLog`; the same form passes once the file is added.
  expect((await post(FEEDBACK, form)).status).toBe(400)
  form.append('sessionLog', new File(['the log'], 'session-log.zip'))
  expect(await (await post(FEEDBACK, form)).json()).toMatchObject({
    success: true,
    code: 200,
    data: { submitted: true },
  })
  expect((await post(FEEDBACK, 'no form')).status).toBe(400)
  const [kept] = JSON.parse(readFileSync(path.join(folder, 'session-feedback.json'), 'utf8'))
  expect(kept).toMatchObject({ text: '好', sessionId: 's' })
  expect(readFileSync(path.join(folder, 'session-logs', path.basename(kept.log)), 'utf8')).toBe('the log')
  // Both answer 404 although the feedback and its log are on disk.
  const answers = await Promise.all(['/received/session-feedback', kept.log].map((place) => fetch(url + place)))
  expect(answers.map(({ status }) => status)).toEqual([404, 404])
})
