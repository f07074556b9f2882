import path from 'node:path'
import { VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, vi } from 'vitest'
import { type Desktop, machine, startScreen } from './desktop.ts'

/** The application with a copy of a site of the cloud, "tea", and an account that may do everything with it. */
export async function startWithSite(environment: NodeJS.ProcessEnv = {}) {
  const told: string[] = []
  const services = await startServices({ tell: (line) => told.push(line) })
  onTestFinished(() => services.close())
  const { data: trust } = await (await fetch(`${services.url}/git-trust`)).json()
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { username, password } = DEMO_ACCOUNT
  const account = services.accounts.byUsername(username)!
  const tenantId = services.accounts.organisations.of(account.id)[0]!.id
  const identity = { token: services.accounts.signIn(account, tenantId).token!, tenantId }
  const cloud = new VelquarinSiteGitClient({ identity: () => identity })
  const site = await cloud.createRepository('tea', 'Tea')
  await cloud.joinRepository(site.id, username)
  await fetch(/http\S+$/.exec(told.at(-1)!)![0])

  const { start, home } = machine({ DISPLAY: await startScreen(), GIT_SSL_CAINFO: trust.caFile, ...environment })
  const desktop = await start()
  await desktop.healthy()
  const ask = (address: string, wish: object) =>
    desktop.run(
      ({ page }, address, body) => {
        const init = { method: 'POST', headers: { 'content-type': 'application/json' }, body }
        const source = `fetch('${address}', ${JSON.stringify(init)}).then((answer) => answer.json())`
        return page()!.runScript<Record<string, any>>(source)
      },
      address,
      JSON.stringify(wish),
    )
  await ask('/api/velquarin-auth', { action: 'password-login', account: username, password, agreementAccepted: true })
  await ask('/api/velquarin-auth', { action: 'select-tenant', tenantId })
  const { repoUrl: remoteUrl, branch } = site
  const clone = { action: 'clone', siteSlug: 'tea', name: 'Tea', remoteUrl, branch, provider: 'gitcode' }
  const root = path.join(home, 'tea')
  const copy = await ask('/api/velquarin-local-sites', { ...clone, parentDir: home })
  expect(copy).toMatchObject({ status: 'cloned', site: { root } })

  /** Begins anew in the same home. */
  let last = desktop
  const restart = async () => {
    await last.stop()
    last = await start()
    await last.healthy()
    return { desktop: last, says: saysIn(last) }
  }
  return { desktop, ask, restart, services, cloud, root, site, told, says: saysIn(desktop) }
}

/** Waits until the page says so. */
function saysIn(desktop: Desktop) {
  return (words: string) =>
    vi.waitFor(async () => {
      const text = await desktop.run(({ page }) => page()!.runScript<string>('document.body.innerText'))
      expect(text).toContain(words)
    })
}
