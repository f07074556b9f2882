import path from 'node:path'
import { type Fault, startServices } from 'velquarin-services'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../src/common/test-folder.ts'
import { submitSessionFeedback } from '../src/conversations/session-feedback.ts'
import { FileExceptionReportStorage } from '../src/diagnostics/reports/exception-report-storage.ts'
import { ExceptionReporter } from '../src/diagnostics/reports/exception-reporter.ts'

afterEach(() => vi.unstubAllEnvs())

const FAULTS: [string, Fault][] = [
  ['a refusal', { refuse: { status: 503, body: '' } }],
  ['a broken answer', { refuse: { status: 200, body: '<html>' } }],
  ['an answer that breaks off', { breakOff: true }],
  ['a delay', { delayMs: 300 }],
]

/** The maker's services, and somebody who is signed in to them. */
async function start() {
  const services = await startServices()
  onTestFinished(() => services.close())
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  const { accounts, url } = services
  const account = accounts.ofPhone('13800000000')
  const [tenant] = accounts.organisations.of(account.id)
  const { token, expiresAt } = accounts.signIn(account, tenant!.id)
  const received = async (what: string) => (await (await fetch(`${url}/received/${what}`)).json()).data
  return { ...services, received, identity: { accountId: account.id, tenantId: tenant!.id, token: token!, expiresAt } }
}

test.each(FAULTS)('an exception report outlasts %s and arrives once', async (_name, fault) => {
  const { fail, received, identity } = await start()
  let now = Date.now()
  const reporter = new ExceptionReporter({
    profile: () => 'desktop',
    storage: new FileExceptionReportStorage(path.join(testFolder(), 'reports')),
    client: { appName: 'vlq-desktop', appVersion: '1.0.0', osName: 'Linux', osVersion: '6.1' },
    identity: () => identity,
    principal: () => undefined,
    isOnline: () => true,
    recentActivity: () => [],
    warn: () => undefined,
    recordFailure: () => undefined,
    now: () => now,
    random: () => 0,
  })
  onTestFinished(() => reporter.dispose())
  await reporter.capture({ kind: 'crash', stage: 'renderer', message: 'crashed' })
  const mend = fail('/api/client-exception', fault)
  for (const minutes of [1, 10]) {
    now += minutes * 60_000
    await reporter.flush()
    mend()
  }
  expect(await received('exception-reports')).toMatchObject([{ accountId: identity.accountId, snapshot: {} }])
})

test.each(FAULTS)('feedback that meets %s says truly whether it arrived', async (_name, fault) => {
  const { fail, received, identity } = await start()
  const submit = () =>
    submitSessionFeedback(
      new Request('http://127.0.0.1/', { method: 'POST', body: JSON.stringify({ sessionId: 's', text: 'Good.' }) }),
      {
        platform: 'linux',
        clientVersion: '1',
        identity: () => identity,
        exportLog: async () => log(),
        reportError: () => undefined,
      },
    )
  const mend = fail('/api/site/v1/client/session-feedback', fault)
  const { ok } = await submit()
  expect(await received('session-feedback')).toHaveLength(ok ? 1 : 0)
  expect(ok).toBe(fault.delayMs !== undefined)
  mend()
  expect((await submit()).ok).toBe(true)
})

async function* log() {
  yield Buffer.from('the log')
}
