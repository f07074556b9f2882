import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Desktop, machine, patience } from './desktop.ts'

const ROUTE = '/api/velquarin-auth'

/** What the page hears when it asks for an action, or how things stand. */
const ask = (desktop: Desktop, action?: object) => {
  const headers = { 'content-type': 'application/json' }
  const init = action && { method: 'POST', headers, body: JSON.stringify(action) }
  return desktop.run(
    ({ page }, args) =>
      page()!.runScript<{ status: string; tenants?: { id: string }[] }>(
        `fetch(${args}).then((answer) => answer.json())`,
      ),
    JSON.stringify([ROUTE, init]).slice(1, -1),
  )
}

test('failures before and after a sign-in are reported as its account, which is still signed in after a restart', async () => {
  const services = await startServices()
  onTestFinished(() => services.close())
  const received = async (): Promise<{ accountId: string; message: string }[]> =>
    (await (await fetch(`${services.url}/received/exception-reports`)).json()).data
  const { username: account, password, phone } = DEMO_ACCOUNT
  const login = { action: 'password-login', account, password, agreementAccepted: true }

  const { start } = machine({ VELQUARIN_BASE_URL: services.url })
  const first = await start()
  await first.healthy()
  expect(await first.run(({ page }) => page()!.runScript('__VELQUARIN_AUTH__'))).toEqual({ status: 'signed-out' })
  const breakOff = async (path: string, action?: object) => {
    const mend = services.fail(path, { breakOff: true })
    const snapshot = await ask(first, action)
    mend()
    return snapshot
  }
  expect(await breakOff('/api/site/v1/auth/login', login)).toMatchObject({ warning: expect.any(String) })
  const { tenants } = await ask(first, login)
  const entered = await ask(first, { action: 'select-tenant', tenantId: tenants![0]!.id })
  expect(entered.status).toBe('authenticated')
  expect(await breakOff('/api/site/v1/user/profile')).toEqual(entered)
  await vi.waitFor(async () => expect(await received()).toHaveLength(2), patience)
  const accountId = services.accounts.byPhone(phone)!.id
  expect(await received()).toMatchObject([
    { accountId, message: expect.stringContaining('POST /api/site/v1/auth/login') },
    { accountId, message: expect.stringContaining('GET /api/site/v1/user/profile') },
  ])
  await first.stop()

  const second = await start()
  await second.healthy()
  expect(await ask(second)).toEqual(entered)
  expect(await ask(second, { action: 'logout' })).toEqual({ status: 'signed-out' })
  expect(first.output() + second.output()).not.toContain(password)
})
