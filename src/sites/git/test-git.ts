import { execFileSync } from 'node:child_process'
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { devNull } from 'node:os'
import path from 'node:path'
import { LocalSubprocessRuntime } from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { siteGitCredential, VelquarinSiteGitClient } from 'kvr-plugin-velquarin-provider'
import { DEMO_ACCOUNT, startServices } from 'velquarin-services'
import { expect, onTestFinished, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import type { LocalSiteGitRuntime, RepositoryConsent } from '../site.ts'
import { SITE_GIT_CREDENTIAL_ARGS } from './credentials.ts'
import { runLocalSiteGit } from './runner.ts'
import type { SiteSaveTransactionContext } from './saves/save.ts'

/** The machine's Git as sites run it, without anything that the machine's user has set for it. */
export async function testGitRuntime(): Promise<LocalSiteGitRuntime & { traceLogFile: string }> {
  for (const [name, value] of Object.entries({ GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' })) {
    vi.stubEnv(name, value)
  }
  const root = new Context()
  await root.plugin(LocalSubprocessRuntime)
  onTestFinished(async () => {
    await root.fiber.dispose()
    vi.unstubAllEnvs()
  })
  const { subprocess } = root
  const bootstrap = { gitExecutable: await subprocess.resolveExecutable('git'), pathDirs: [testFolder()] }
  return { subprocess, bootstrap, traceLogFile: path.join(testFolder(), 'git-trace.log'), consent: TO_CLOUDS }
}

/** Somebody whose clouds are folders, and who trusts nothing else that a repository brings along. */
const TO_CLOUDS: RepositoryConsent = {
  has: async (_folder, settings) =>
    settings.every((setting) => /^remote\.\w+\.(?:push)?url = .+velquarin-test-/.test(setting)),
  ask: async () => false,
  give: async () => undefined,
}

/** Somebody who trusts whatever a repository brings along. */
export const TRUSTING: RepositoryConsent = {
  has: async () => true,
  ask: async () => true,
  give: async () => undefined,
}

/** Git in a folder, as a person with a name has it. Answers what it says. */
export function gitIn(root: string): (...args: string[]) => string {
  const person = { GIT_AUTHOR_NAME: 'Mei', GIT_AUTHOR_EMAIL: 'mei@example.test' }
  const env = {
    ...process.env,
    ...person,
    GIT_COMMITTER_NAME: person.GIT_AUTHOR_NAME,
    GIT_COMMITTER_EMAIL: person.GIT_AUTHOR_EMAIL,
    GIT_CONFIG_GLOBAL: devNull,
    GIT_CONFIG_NOSYSTEM: '1',
  }
  return (...args) => execFileSync('git', ['-C', root, ...args], { env, encoding: 'utf8', stdio: 'pipe' }).trim()
}

export interface TestCopy {
  root: string
  git: ReturnType<typeof gitIn>
  /** Writes the files and commits all that has changed. Answers the commit. */
  commit(files?: Record<string, string>): string
}

/** A repository in the cloud's place with one commit on the branch "main", and any number of copies. */
export function testCloud(files: Record<string, string> = { 'index.html': 'first\n' }) {
  const remoteUrl = path.join(testFolder(), 'site.git')
  gitIn('.')('init', '--quiet', '--bare', '--initial-branch=main', remoteUrl)
  const copy = (): TestCopy => {
    const root = path.join(testFolder(), 'site')
    gitIn('.')('clone', '--quiet', remoteUrl, root)
    return testCopy(root)
  }
  const first = copy()
  first.commit(files)
  first.git('push', '--quiet', 'origin', 'main')
  return { remoteUrl, copy }
}

export function testCopy(root: string): TestCopy {
  const git = gitIn(root)
  const commit = (files: Record<string, string> = {}) => {
    writeFiles(root, files)
    git('add', '--all')
    git('commit', '--quiet', '--message=Change')
    return git('rev-parse', 'HEAD')
  }
  return { root, git, commit }
}

/** Puts a program into the packaged Git's folder that answers this login, as its credential manager would. */
export function lendLogin({ bootstrap }: LocalSiteGitRuntime, login: { username: string; password: string }): void {
  const folder = bootstrap.pathDirs[0]!
  writeFileSync(path.join(folder, 'login'), `username=${login.username}\npassword=${login.password}\n`)
  const script = `#!/bin/sh\n[ "$1" != get ] || cat '${path.join(folder, 'login')}'\n`
  writeFileSync(path.join(folder, 'git-credential-manager'), script, { mode: 0o700 })
}

/** Git waits for its login from now on. The answer settles once it does. */
export async function waitForLogin({ bootstrap }: LocalSiteGitRuntime): Promise<void> {
  const folder = bootstrap.pathDirs[0]!
  const asked = path.join(folder, 'asked')
  rmSync(asked, { force: true })
  const script = `#!/bin/sh\ntouch '${asked}'\nexec sleep 60\n`
  writeFileSync(path.join(folder, 'git-credential-manager'), script, { mode: 0o700 })
  await vi.waitFor(() => expect(existsSync(asked)).toBe(true))
}

/** A site of the maker's real services, and the login that its repository takes. Git trusts its server from then on. */
export async function testCloudSite() {
  const told: string[] = []
  const services = await startServices({ tell: (line) => told.push(line) })
  onTestFinished(services.close)
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  const { data: trust } = await (await fetch(`${services.url}/git-trust`)).json()
  vi.stubEnv('GIT_SSL_CAINFO', trust.caFile)
  const { accounts } = services
  const account = accounts.byUsername(DEMO_ACCOUNT.username)!
  const tenantId = accounts.organisations.of(account.id)[0]!.id
  const signIn = () => ({ token: accounts.signIn(account, tenantId).token!, tenantId })
  const identity = signIn()
  const sites = new VelquarinSiteGitClient({ identity: () => identity })
  const site = await sites.createRepository('my-site', '')
  const loginOf = async (identity: ReturnType<typeof signIn>) =>
    (await siteGitCredential({ protocol: 'https', host: new URL(site.repoUrl).host }, identity))!
  const login = await loginOf(identity)
  const join = async () => {
    await sites.joinRepository(site.id, login.username)
    await fetch(/http\S+$/.exec(told.at(-1)!)![0])
  }
  /** Ends the sign-in, so that its login counts no more. */
  const signOut = () => accounts.sessions.closeAll(account.id)
  return { services, told, identity, cloud: sites, site, login, join, signOut, signInAgain: () => loginOf(signIn()) }
}

/** What a save of this copy works with, for a user whose model describes every change as "Change". */
export function testSave(
  runtime: LocalSiteGitRuntime,
  { root }: Pick<TestCopy, 'root'>,
  remoteUrl: string,
  changes: Partial<SiteSaveTransactionContext> = {},
) {
  const phases: string[] = []
  const committed = vi.fn()
  const { signal = new AbortController().signal } = changes
  const context: SiteSaveTransactionContext = {
    root,
    remoteUrl,
    signal,
    committed,
    branch: 'main',
    run: (args, options) =>
      runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, '-C', root, ...args], root, {
        interactive: false,
        ...options,
        signal,
        confirmExit: true,
        requireCompleteOutput: true,
      }),
    assertMayWrite: async () => undefined,
    message: async () => 'Change',
    phase: (name) => void phases.push(name),
    ...changes,
  }
  return { context, phases, committed }
}
