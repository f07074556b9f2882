/*
 * Starts the services inside the test process and drives them from outside, through the provider's
 * clients, the real git command and plain HTTP. A test calls start() first, which points
 * VELQUARIN_BASE_URL at the new services and returns clients that share one signed-in identity.
 * Where a person would open a link that the services print, openTold fetches it, so it has to
 * follow directly on the action that printed it. Faults come from fail(), whose result takes the
 * fault away again. Clean-up is registered with onTestFinished, so it also runs after a failed
 * expectation.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { get as httpGet } from 'node:http'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import {
  type SiteOperation,
  siteGitCredential,
  VelquarinServerFeeClient,
  VelquarinSiteGitClient,
} from 'kvr-plugin-velquarin-provider'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEMO_ACCOUNT, type ServicesOptions, startServices } from '../index.ts'

/**
 * A test that restarts the services has to keep the returned path, because another call makes
 * another folder.
 */
function temporaryFolder(): string {
  const folder = mkdtempSync(path.join(tmpdir(), 'services-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  return folder
}

/** The services, with the demo account signed in to one of its organisations. */
async function start(options: ServicesOptions = {}) {
  // Collects what the services print, for openTold. A tell among the options would replace this
  // one and leave the list empty.
  const told: string[] = []
  const services = await startServices({ tell: (line) => told.push(line), ...options })
  // The mock counts calls, so the hook below closes the services only if the test has not done so
  // itself.
  const close = vi.fn(services.close)
  onTestFinished(async () => void (close.mock.calls.length || (await close())))
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  onTestFinished(() => void vi.unstubAllEnvs())

  const { accounts } = services
  const account = accounts.byUsername(DEMO_ACCOUNT.username)!
  // The number is the position in the account's list of organisations. Each call signs in again,
  // and 1 gives the second organisation.
  const identityIn = (organisation = 0) => {
    const tenantId = accounts.organisations.of(account.id)[organisation]!.id
    return { token: accounts.signIn(account, tenantId).token!, tenantId }
  }
  // Both clients hold this one sign-in, so closing its session ends the access of both.
  const identity = identityIn()
  // Undefined means that a request belongs to no operation. A test swaps the return value to tie
  // later requests to an abort signal.
  const operation = vi.fn((): SiteOperation | undefined => undefined)
  const sites = new VelquarinSiteGitClient({ identity: () => identity, operation })
  const fees = new VelquarinServerFeeClient({ identity: () => identity })
  // Takes the link from the end of the last printed line, and throws if that line does not end in
  // one.
  const openTold = () => fetch(/http\S+$/.exec(told.at(-1)!)![0])
  return { ...services, close, account, identity, identityIn, operation, sites, fees, openTold }
}

/** Git as a person has it, who trusts the services and has one login. Answers what it says, or its complaint. */
async function gitWith(url: string, login?: { username: string; password: string }) {
  // The services name the file with their certificate here, and Git gets its path through
  // GIT_SSL_CAINFO. Without it the https connection would be refused.
  const { data } = await (await fetch(`${url}/git-trust`)).json()
  // Git sees these variables alone. The empty HOME keeps the user's own settings and stored logins
  // out, and the prompt is off so that a missing login fails at once and does not wait for input.
  const env = {
    PATH: process.env.PATH,
    HOME: temporaryFolder(),
    GIT_TERMINAL_PROMPT: '0',
    GIT_SSL_CAINFO: data.caFile,
    LOGIN_NAME: login?.username,
    LOGIN_PASSWORD: login?.password,
    GIT_AUTHOR_NAME: 'a',
    GIT_AUTHOR_EMAIL: 'a@b',
    GIT_COMMITTER_NAME: 'a',
    GIT_COMMITTER_EMAIL: 'a@b',
  }
  // The exclamation mark makes Git run this as a shell command. Git appends get, store or erase,
  // which ends up as an argument of true and not of printf. Name and password come from the
  // environment, so they are not in the arguments.
  const helper = '!printf "username=$LOGIN_NAME\\npassword=$LOGIN_PASSWORD\\n"; true'
  // A failing git does not reject but resolves to its complaint, so tests can match the text. A
  // clone or push whose answer is not looked at shows its failure only in a later expectation.
  return (...args: string[]) =>
    promisify(execFile)('git', ['-c', `credential.helper=${helper}`, ...args], { env }).then(
      ({ stdout }) => stdout.trim(),
      ({ stderr }) => String(stderr).trim(),
    )
}

test('a site gets a repository, its people, their code, and is built', async () => {
  const kept = temporaryFolder()
  const { sites, url, identity, openTold, accounts, fail } = await start({ folder: kept })
  const site = await sites.createRepository('my-site', '我的站点')
  expect(site).toMatchObject({ name: '我的站点', repoName: 'my-site', provider: 'gitcode', branch: 'master' })
  expect(await sites.listSites()).toEqual([site])
  // The name is taken, so this ends with 409. The service itself has answered, hence
  // requestNotSent is false.
  await expect(sites.createRepository('my-site', '')).rejects.toMatchObject({ status: 409, requestNotSent: false })
  // Dots and slashes are outside the allowed pattern, so the name is refused before a repository
  // path is made from it.
  await expect(sites.createRepository('../x', '')).rejects.toMatchObject({ status: 422 })

  const { host } = new URL(site.repoUrl)
  const login = (await siteGitCredential({ protocol: 'https', host }, identity))!
  // The login is given out for https and the Git host alone. Another host or plain http gets
  // nothing.
  expect(await siteGitCredential({ protocol: 'https', host: 'elsewhere.test' }, identity)).toBeUndefined()
  expect(await siteGitCredential({ protocol: 'http', host }, identity)).toBeUndefined()
  const git = await gitWith(url, login)
  const { username } = login
  // The login is valid but its account is not a member yet, which is why the answer is 403 and not
  // a new request for a password.
  expect(await git('ls-remote', site.repoUrl)).toMatch('403')
  // Joining only creates an invitation. Membership changes when the printed link is opened, so the
  // same question is asked before and after.
  await sites.joinRepository(site.id, username)
  const asked = { userExists: true, repositoryMember: false, username }
  expect(await sites.checkRepositoryMembership(site.id, username)).toEqual(asked)
  await openTold()
  expect(await sites.checkRepositoryMembership(site.id, username)).toEqual({ ...asked, repositoryMember: true })
  await expect(sites.joinRepository(site.id, 'nobody')).rejects.toThrow('账号不存在')

  // The fault covers this repository's path and breaks the connection off. It must be healed
  // before the clone below.
  const heal = fail(new URL(site.repoUrl).pathname, { breakOff: true })
  expect(await git('ls-remote', site.repoUrl)).toMatch('unable to access')
  heal()
  const copy = path.join(temporaryFolder(), 'copy')
  await git('clone', site.repoUrl, copy)
  expect(readFileSync(path.join(copy, 'README.md'), 'utf8')).toBe('# 我的站点\n')
  // Too large for one piece, so that Git sends it in several.
  writeFileSync(path.join(copy, 'index.html'), randomBytes(3 << 20))
  // Random bytes hardly shrink when packed, so the push stays near 3 MiB (3 << 20 is 3145728
  // bytes), above the 1 MiB that Git by default sends in one request.
  await git('-C', copy, 'add', '.')
  await git('-C', copy, 'commit', '--message=Start')
  const commit = await git('-C', copy, 'rev-parse', 'HEAD')
  // The commit exists only in the local copy so far. The same call succeeds after the push.
  await expect(sites.triggerBuild(site.siteId, commit, 'CN')).rejects.toThrow('请先保存云端')
  await git('-C', copy, 'push')
  expect(await git('ls-remote', site.repoUrl, 'HEAD')).toMatch(commit)

  const receipt = await sites.triggerBuild(site.siteId, commit, 'CN')
  expect(receipt).toMatchObject({ buildNumber: 1, buildStatus: 'QUEUED' })
  // The services share this process, so a mocked Date.now ages the build without waiting: it is
  // queued after 1 second, building after 10 and done after 30. The clock then stands still at 30
  // seconds for the rest of the test.
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now')
  onTestFinished(() => clock.mockRestore())
  const seen = []
  for (const seconds of [1, 10, 30]) {
    clock.mockReturnValue(now + seconds * 1000)
    seen.push((await sites.listSites())[0]!.cnStatus)
  }
  expect(seen).toEqual(['QUEUED', 'BUILDING', 'SUCCESS'])
  const [built] = await sites.listSites()
  expect(await (await fetch(built!.cnPreviewUrl!)).text()).toMatch(commit)
  // Opening the printed link makes this build fail. The CN status stays, because the latest build
  // is looked up for each target separately.
  await sites.triggerBuild(site.siteId, commit, 'US')
  await openTold()
  expect((await sites.listSites())[0]).toMatchObject({ cnStatus: 'SUCCESS', usStatus: 'FAILURE', usPreviewUrl: null })

  // Latin-1 turns each byte into one character, so binary files can be searched too. Neither the
  // Git password nor a private key may be in what the services keep on disk.
  const files = readdirSync(kept, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  const texts = files.map((file) => readFileSync(path.join(file.parentPath, file.name), 'latin1'))
  expect(texts.filter((text) => text.includes(login.password) || text.includes('PRIVATE KEY'))).toEqual([])
  expect(readFileSync(path.join(copy, '.git', 'config'), 'utf8')).not.toContain(login.password)

  expect(await (await gitWith(url, { username, password: 'wrong' }))('ls-remote', site.repoUrl)).toMatch(
    'Authentication failed',
  )
  // The Git password counts only as long as the sign-in it was made for, so the same login that
  // worked above is now refused.
  accounts.sessions.close(identity.token)
  expect(await git('ls-remote', site.repoUrl)).toMatch('Authentication failed')
})

test('a site is built by its own script, and served by its name', async () => {
  const { sites, url, identity, openTold } = await start()
  const site = await sites.createRepository('tea-shop', 'Tea')
  const login = (await siteGitCredential({ protocol: 'https', host: new URL(site.repoUrl).host }, identity))!
  await sites.joinRepository(site.id, login.username)
  expect(await (await openTold()).text()).toContain('已加入“Tea”')

  const git = await gitWith(url, login)
  const copy = path.join(temporaryFolder(), 'copy')
  await git('clone', site.repoUrl, copy)
  // The script writes a page of its own, so the text served below proves that this script ran. The
  // lock file lists no packages, so there is nothing to download.
  const build = `node -e "fs.mkdirSync('dist'), fs.writeFileSync('dist/index.html', 'Green tea')"`
  const lock = { name: 'tea', lockfileVersion: 3, packages: { '': { name: 'tea' } } }
  writeFileSync(path.join(copy, 'package.json'), JSON.stringify({ name: 'tea', scripts: { build } }))
  writeFileSync(path.join(copy, 'package-lock.json'), JSON.stringify(lock))
  await git('-C', copy, 'add', '.')
  await git('-C', copy, 'commit', '--message=Start')
  await git('-C', copy, 'push')
  await sites.triggerBuild(site.siteId, await git('-C', copy, 'rev-parse', 'HEAD'), 'CN')
  // No clock is mocked here, since a real process does the build. The check is repeated until it
  // stops throwing, and then gives the address.
  const address = await vi.waitFor(async () => {
    const [built] = await sites.listSites()
    expect(built!.cnStatus).toBe('SUCCESS')
    return new URL(built!.cnPreviewUrl!)
  })
  expect(address.hostname).toBe('tea-shop.cn.localhost')
  // Connects to the services' own address and names the site in the Host header alone, so the test
  // does not depend on the machine resolving tea-shop.cn.localhost.
  const get = async (page: string) => {
    const request = httpGet(new URL(page, url), { headers: { host: address.host } })
    const [answer] = await once(request, 'response')
    return [answer.statusCode, (await answer.toArray()).join('')]
  }
  expect(await get('/')).toEqual([200, 'Green tea'])
  // URL would resolve a plain ../ before sending. With the slashes encoded, the dots reach the
  // server, which must not leave the folder of the built site.
  expect(await get('/..%2f..%2f..%2fsites.json')).toEqual([404, ''])
})

test('sites keep their addresses over a restart, and each organisation has its own', async () => {
  const folder = temporaryFolder()
  const first = await start({ folder })
  const site = await first.sites.createRepository('kept', '')
  // The first services have to end before others start on the same folder. The comparison after
  // the restart includes repoUrl, so the Git address must be the same as well.
  await first.close()
  const { sites, identityIn } = await start({ folder })
  expect(await sites.listSites()).toEqual([site])
  const other = identityIn(1)
  const others = new VelquarinSiteGitClient({ identity: () => other })
  expect(await others.listSites()).toEqual([])
  // Sites are looked up within the caller's organisation only, so a foreign id gives 404, as an
  // unknown one does.
  await expect(others.joinRepository(site.id, 'velquarin')).rejects.toMatchObject({ status: 404 })
})

test('what visitors need is set up in the workbench, and known before a site is published', async () => {
  const { sites, url, identity } = await start()
  const known = () => Promise.all([sites.publishMemberConfig(), sites.publishDisplayEmail()])
  // Nothing has been stored yet, so these are the defaults that the workbench makes on first use.
  expect(await known()).toEqual([{ enabled: false, modules: [] }, 'missing'])
  const members = { enabled: true, modules: ['CART'] }
  await fetch(`${url}/api/site/v1/workbench`, {
    method: 'PUT',
    headers: { authorization: `Bearer ${identity.token}` },
    body: JSON.stringify({ members, displayEmail: 'ready' }),
  })
  expect(await known()).toEqual([members, 'ready'])
})

test('a failure says whether anything was sent, and a change of account ends a request', async () => {
  const { sites, fees, fail, operation, close, identity } = await start()
  const broken = { message: 'Velquarin 服务返回异常，请稍后重试', requestNotSent: false }
  const refused = JSON.stringify({ success: false, message: '登录已失效', data: null })
  // Each fault is paired with the error it must become. The first two share a body, so the kind
  // follows from the status. The third is valid JSON with success, but sites is a number and not a
  // list. The last breaks off without an answer, and still counts as sent.
  const cases = [
    [{ refuse: { status: 401, body: refused } }, { kind: 'unauthorized', status: 401, message: '登录已失效' }],
    [{ refuse: { status: 403, body: refused } }, { kind: 'forbidden', status: 403 }],
    [{ refuse: { status: 200, body: '{"success":true,"data":{"sites":1}}' } }, broken],
    [{ refuse: { status: 502, body: '<html>' } }, broken],
    [{ breakOff: true }, { kind: 'failed', status: undefined, requestNotSent: false }],
  ] as const
  // The path prefix covers the fee routes too, so one fault reaches both clients. It is healed
  // before the next one is set.
  for (const [fault, expected] of cases) {
    const heal = fail('/api/site/v1/', fault)
    await expect(sites.listSites()).rejects.toMatchObject({ name: 'VelquarinSiteGitError', ...expected })
    await expect(fees.status()).rejects.toMatchObject({ name: 'VelquarinServerFeeError' })
    heal()
  }

  // The delay stays in force, so the request started below is still under way when the account
  // changes.
  fail('/api/site/v1/', { delayMs: 50 })
  expect(await sites.listSites()).toEqual([])
  const switched = new Error('账号或企业已切换')
  const change = new AbortController()
  operation.mockReturnValue({ signal: change.signal, assertCurrent: () => change.signal.throwIfAborted() })
  const running = sites.listSites()
  change.abort(switched)
  // The very same error object has to come out, not a wrapped one. The second call starts after
  // the change and must end in the same way.
  await expect(running).rejects.toBe(switched)
  await expect(sites.listSites()).rejects.toBe(switched)

  operation.mockReturnValue(undefined)
  // With no operation set, the signal given as an argument is the only thing that can end this
  // request.
  await expect(sites.checkRepositoryMembership('1', 'me', AbortSignal.abort(switched))).rejects.toBe(switched)
  // Having no identity and having one that is no longer current both end before anything is sent.
  const signedOut = new VelquarinSiteGitClient({ identity: () => undefined })
  const expired = new VelquarinSiteGitClient({ identity: () => ({ ...identity, isCurrent: () => false }) })
  for (const client of [signedOut, expired]) {
    await expect(client.listSites()).rejects.toMatchObject({ kind: 'unauthorized', requestNotSent: true })
  }
  // Nothing listens any more, so the connection cannot be made and requestNotSent is true, unlike
  // in the case above that breaks off.
  await close()
  await expect(sites.listSites()).rejects.toMatchObject({ kind: 'failed', requestNotSent: true })
})

test('who is signed in hears that the service has ended the session', async () => {
  const { accounts, identity } = await start()
  const refused = vi.fn(async () => undefined)
  const sites = new VelquarinSiteGitClient({ identity: () => ({ ...identity, refused }) })
  // A successful request must leave the callback alone, so that the single call counted at the end
  // comes from the closed session.
  await sites.listSites()
  expect(refused).not.toHaveBeenCalled()
  accounts.sessions.close(identity.token)
  await expect(sites.listSites()).rejects.toMatchObject({ kind: 'unauthorized' })
  expect(refused).toHaveBeenCalledOnce()
})

test('server time is bought from a balance that payments fill', async () => {
  const { fees, identityIn, account, identity, accounts } = await start()
  const { balance, monthlyPrice } = await fees.status()
  expect(await fees.serviceStatus()).toEqual({ active: false, expireTime: null })
  // At 100 a month this is 1200. The right price gets as far as the balance check, while an offer
  // of 1 already fails at the price check.
  const price = 12 * monthlyPrice
  await expect(fees.purchase(12, price)).rejects.toThrow('积分不足')
  await expect(fees.purchase(12, 1)).rejects.toThrow('价格已变化')

  const { orderId, codeUrl } = await fees.createRecharge(price, 'ALIPAY')
  // Opening the payment page pays nothing, so the order is still pending.
  await fetch(codeUrl)
  expect(await fees.paymentStatus(orderId)).toMatchObject({ status: 'PENDING', amount: price })
  // The second payment must not be credited. The balance ends where it began, plus 1200 and minus
  // 1200; a double credit would leave 1200 too much.
  for (const _twice of [1, 2]) await fetch(codeUrl, { method: 'POST' })
  expect(await fees.paymentStatus(orderId)).toMatchObject({ status: 'PAID' })
  await fees.purchase(12, price)
  const { active, expireTime, balance: left } = await fees.status()
  expect([active, left]).toEqual([true, balance])
  expect(new Date(expireTime!).getFullYear()).toBe(new Date().getFullYear() + 1)

  const other = identityIn(1)
  const others = new VelquarinServerFeeClient({ identity: () => other })
  await expect(others.paymentStatus(orderId)).rejects.toMatchObject({ kind: 'forbidden' })
  expect((await others.status()).active).toBe(false)
  // The role is read at the time of each purchase, so the change counts at once for a session that
  // is already open.
  accounts.organisations.get(identity.tenantId)!.members[account.id] = 'member'
  await expect(fees.purchase(1, monthlyPrice)).rejects.toMatchObject({ kind: 'forbidden' })
})
