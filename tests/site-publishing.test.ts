import path from 'node:path'
import { VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { hasScreen, machine, patience, press, startScreen } from './desktop.ts'

afterEach(() => vi.unstubAllEnvs())

test.runIf(hasScreen)(
  'a site of the cloud is published from the page, and its build followed to the end',
  async () => {
    const told: string[] = []
    const services = await startServices({ tell: (line) => told.push(line) })
    onTestFinished(() => services.close())
    const open = async () => void (await fetch(/http\S+$/.exec(told.at(-1)!)![0]))
    const { data: trust } = await (await fetch(`${services.url}/git-trust`)).json()
    vi.stubEnv('VELQUARIN_BASE_URL', services.url)
    const account = services.accounts.byUsername(DEMO_ACCOUNT.username)!
    const tenantId = services.accounts.organisations.of(account.id)[0]!.id
    const identity = { token: services.accounts.signIn(account, tenantId).token!, tenantId }
    const cloud = new VelquarinSiteGitClient({ identity: () => identity })
    const site = await cloud.createRepository('tea', 'Tea')
    await cloud.joinRepository(site.id, DEMO_ACCOUNT.username)
    await open()

    const { start, home } = machine({ DISPLAY: await startScreen(), GIT_SSL_CAINFO: trust.caFile })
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
    const { username, password } = DEMO_ACCOUNT
    await ask('/api/velquarin-auth', { action: 'password-login', account: username, password, agreementAccepted: true })
    await ask('/api/velquarin-auth', { action: 'select-tenant', tenantId })
    const { repoUrl: remoteUrl, branch } = site
    const clone = { action: 'clone', siteSlug: 'tea', name: 'Tea', remoteUrl, branch, provider: 'gitcode' }
    const copy = await ask('/api/velquarin-local-sites', { ...clone, parentDir: home })
    expect(copy).toMatchObject({ status: 'cloned', site: { root: path.join(home, 'tea') } })

    const says = (words: string) =>
      vi.waitFor(async () => {
        const text = await desktop.run(({ page }) => page()!.runScript<string>('document.body.innerText'))
        expect(text).toContain(words)
      }, patience)
    await press(desktop, 'Sites')
    await press(desktop, 'More: tea')
    await press(desktop, 'Publish')
    await says('Publish “tea”')
    await press(desktop, 'Publish')
    await says('已受理，正在排队。')
    await says('正在排队，稍后继续查询。')
    const [build] = /http\S+\//.exec(told.at(-1)!)!
    await fetch(`${build}SUCCESS`)
    await says('已观察到该环境从排队／构建中转为构建成功。')
    await says('Visit')
    expect(await desktop.run(({ ctx }) => ctx.tools.get('site_git')?.name)).toBe('site_git')
  },
  90_000,
)
