/*
 * Offers an organisation's sites over HTTP and runs the git server that holds their repositories.
 * A build is recorded by `CloudSites`, checked out by `make` and, if the project has a
 * `package.json`, built by its script in the background; otherwise its status follows from its
 * age. `describe` turns a site into what clients see, including a preview address that
 * `server.publish` later resolves to the built files. The git server asks `gate` about access, so
 * membership gained through an invitation counts there.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { z } from 'zod'
import type { ServicesBase } from '../index.ts'
import { escapeHtml, sendPage } from '../plain-page.ts'
import { read } from '../read-body.ts'
import { type Call, Refusal } from '../server.ts'
import { type Build, type BuildTarget, isBuildStatus, receiptOf, statusOf } from './builds.ts'
import { CloudSites, latestBuild, publishedBuild, repositoryOf, type Site } from './cloud-sites.ts'
import { type GitLogin, GitServer } from './git-server.ts'
import { GitLogins } from './git-server-logins.ts'
import { buildSite, sendFile } from './site-files.ts'

/** Whoever looks every five seconds has to see that it is being built. */
const SEEN_MS = 8000

const name = z.string().trim().min(1).max(256)

/** The sites of an organisation: their repositories, who may use them, and what is published of them. */
export async function cloudSites({ server, store, accounts, tell, release, url }: ServicesBase): Promise<void> {
  const folder = store.folder ?? mkdtempSync(path.join(tmpdir(), 'velquarin-sites-'))
  if (!store.folder) release(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  const work = path.join(folder, 'building')
  // Clears checkouts that an earlier run left behind when it ended during a build.
  rmSync(work, { recursive: true, force: true })
  // `gate` uses `sites` and `logins`, which are set further down, so the server must not listen
  // before both exist.
  const git = new GitServer({
    folder: path.join(folder, 'repositories'),
    gate,
    meetsFault: (request, response) => server.meetsFault(request, response),
  })
  release(() => git.close())
  const end = new AbortController()
  release(() => end.abort())
  const sites = new CloudSites(store, git)
  const logins = new GitLogins(accounts)
  // Copies on this machine know the repositories by their whole address.
  const address = store.table('git-address', () => ({ port: 0 }))
  // Starts from 0 and keeps the port that comes back, so a later start that finds the table asks
  // for the same one and existing clones still reach it.
  address.port = await git.listen(address.port)
  store.save('git-address')
  const host = `127.0.0.1:${address.port}`

  // Authorises the call before the handler runs and hands it the tenant's id, with which handlers
  // look up sites.
  const on = (route: string, handler: (call: Call, tenantId: string) => unknown) => {
    const [method, place] = route.split(' ')
    server.on(`${method} /api/site/v1/${place}`, (call) => handler(call, accounts.authorize(call).tenant.id))
  }

  on('GET sites', (_call, tenantId) => sites.of(tenantId).map(describe))
  on('POST sites', async (call, tenantId) => {
    const shape = {
      repoName: name,
      description: z.string().trim().max(256).default(''),
      provider: z.enum(['gitcode', 'codeup', 'gitea']).default('gitcode'),
    }
    const { description, ...choice } = await read(call, shape)
    // The description serves as the site's name; when it is empty the repository's name does.
    return describe(await sites.create(tenantId, { ...choice, name: description || choice.repoName }))
  })
  on('POST repositories/:id/invitations', async (call, tenantId) => {
    const site = sites.find(tenantId, call.params.id!)
    const { username } = await read(call, { username: name })
    if (!accounts.byUsername(username)) throw new Refusal(404, '账号不存在，请检查账户名是否填写正确。')
    const invitation = sites.invite(site, username)
    if (invitation) {
      tell(`${username} is invited to ${site.repoName}. To accept, open ${url()}/invitations/${invitation}/accept`)
    }
  })
  on('GET repositories/:id/members/:username', ({ params }, tenantId) => {
    const { members } = sites.find(tenantId, params.id!)
    const username = params.username!
    return {
      username,
      userExists: Boolean(accounts.byUsername(username)),
      repositoryMember: members.includes(username),
    }
  })
  on('POST sites/:id/builds', async (call, tenantId) => {
    const site = sites.find(tenantId, call.params.id!)
    const shape = { commit: z.string().regex(/^[0-9a-f]{40,64}$/), target: z.enum(['CN', 'US']) }
    const { commit, target } = await read(call, shape)
    const build = await sites.build(site, target, commit)
    tell(`${site.repoName} is being built for ${target}. To have it fail, open ${url()}/builds/${build.id}/FAILURE`)
    // Waits for the checkout only, not for the script, so the receipt goes out while the build may
    // still be running.
    await make(site, build)
    return receiptOf(build)
  })
  on('POST git-login', async (call) => {
    const asked = await read(call, { host: name })
    // The port is part of the comparison, so another server on this machine does not match.
    if (asked.host !== host) throw new Refusal(404, '此地址不属于代码平台。')
    return logins.of(accounts.signedIn(call).token)
  })

  server.on('GET /git-trust', () => ({ host, caFile: git.caFile }))
  server.on('GET /invitations/:id/accept', (call) => {
    const { name } = sites.accept(call.params.id!)
    return sendPage(call, name, `<h1>已加入“${escapeHtml(name)}”</h1><p>请回到 Velquarin，那里会自动继续。</p>`)
  })
  server.on('GET /builds/:id/:status', ({ params: { id, status } }) => {
    if (!isBuildStatus(status!)) throw new Refusal(400, '构建状态无效。')
    sites.decide(id!, status)
  })
  server.on('GET /published/:tenant/:repository/:target', (call) => {
    const { tenant, repository, target } = call.params
    const site = sites.byRepository(`${tenant}/${repository}`)
    const build = site && publishedBuild(site, target as BuildTarget)
    if (!build) throw new Refusal(404, '站点尚未发布。')
    const title = escapeHtml(site.name)
    const facts = `已发布的提交：<code>${build.commit}</code>（第 ${build.number} 次构建）`
    return sendPage(call, site.name, `<h1>${title}</h1><p>${facts}</p>`)
  })

  server.publish = (host, call) => {
    // `shop.cn` gives the name `shop` and the CN files, plain `shop` the US files. The lazy group
    // leaves the `.cn` ending to the second one.
    const [, name = '', atHome] = /^(.+?)(\.cn)?$/.exec(host)!
    const site = sites.byHost(name)
    return sendFile(call, site && filesOf(site, atHome ? 'CN' : 'US'))
  }

  function filesOf(site: Site, target: BuildTarget) {
    return path.join(folder, 'published', site.siteId, target)
  }

  /** Has the site's own script build it. What has none is published by the time alone. */
  async function make(site: Site, build: Build): Promise<void> {
    // A folder for each build keeps builds that run at the same time apart.
    const project = path.join(work, build.id)
    const remove = () => rmSync(project, { recursive: true, force: true, maxRetries: 5 })
    await git.checkOut(repositoryOf(site), build.commit, project)
    if (existsSync(path.join(project, 'package.json'))) void runScript(site, build, project).finally(remove)
    else remove()
  }

  async function runScript(site: Site, { id, target }: Build, project: string): Promise<void> {
    // A decided status overrides the clock; without it `statusOf` would report success after 20
    // seconds, even with the script still running.
    sites.decide(id, 'BUILDING')
    const built = buildSite(project, filesOf(site, target), `${url()}/registry/`, end.signal)
    // Success needs both the script and the wait: a script of 3 seconds is reported after 8, one
    // of 30 seconds after 30. A failing script rejects at once and skips the wait. `end` is passed
    // as the options, whose `signal` cuts the wait short on shutdown.
    const status = await Promise.all([built, setTimeout(SEEN_MS, undefined, end)]).then(
      () => 'SUCCESS' as const,
      (cause: Error) => {
        tell(`${site.repoName} could not be built: ${cause.message}`)
        return 'FAILURE' as const
      },
    )
    // Somebody may have had it fail, or ended the services.
    const { decided } = site.builds.find((build) => build.id === id)!
    // Writes the outcome only while the build still counts as running, so a FAILURE set through
    // the builds page is not overwritten by a script that succeeds later.
    if (decided === 'BUILDING' && !end.signal.aborted) sites.decide(id, status)
  }

  // Returns the status to refuse with, or undefined to let the request through. The login is
  // checked first, so without a valid one the answer is 401 whether or not the repository exists.
  function gate(repository: string, login: GitLogin | undefined) {
    if (!login || !logins.isValid(login)) return 401
    const site = sites.byRepository(repository)
    if (!site) return 404
    return site.members.includes(login.username) ? undefined : 403
  }

  function describe(site: Site) {
    const { siteId, id, name, provider, repoName, branch } = site
    const statusFor = (target: BuildTarget) => {
      const latest = latestBuild(site, target)
      return latest ? statusOf(latest) : null
    }
    const previewFor = (target: BuildTarget) => {
      // No published build gives null. One without files on disk was published by time alone and
      // gets the page of facts; the others get a host such as `shop.cn.localhost`, in the form
      // that `server.publish` takes apart.
      if (!publishedBuild(site, target)) return null
      if (!existsSync(filesOf(site, target))) return `${url()}/published/${repositoryOf(site)}/${target}`
      return `http://${sites.hostOf(site)}${target === 'CN' ? '.cn' : ''}.localhost:${new URL(url()).port}/`
    }
    return {
      siteId,
      id,
      name,
      provider,
      repoName,
      branch,
      repoUrl: `https://${host}/${repositoryOf(site)}.git`,
      cnStatus: statusFor('CN'),
      usStatus: statusFor('US'),
      cnPreviewUrl: previewFor('CN'),
      usPreviewUrl: previewFor('US'),
    }
  }
}
