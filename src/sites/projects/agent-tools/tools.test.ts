/*
 * Drives the site tools for npm and Git through a started host, in a copy of a site with a remote
 * to fetch from and push to. testAgent sets up the copy, the host, both tools and an agent, and
 * returns helpers that share this state. Some tests call a tool directly and compare its text,
 * while others script the model's replies and let the agent work through a whole turn. The last
 * test checks Windows command lines as text and runs just their Node part, so it does not need
 * PowerShell.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { said, scriptedHome, startHost } from '../../../../platform/host/kvr-agent/src/scripted-host.ts'
import type { Reply } from '../../../../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { packageFile } from '../../../common/package-paths.ts'
import { testFolder, writeFiles } from '../../../common/test-folder.ts'
import { DesktopNpmRuntime } from '../../../runtimes/npm.ts'
import { gitIn, testCopy } from '../../git/test-git.ts'
import { RepositoryConsents } from '../../git/trust/repository-consents.ts'
import { testCloning } from '../test-copies.ts'
import { registerSiteGitTool, siteGitShellCommand } from './git-tool.ts'
import { registerSiteRuntimeTool, siteRuntimeShellCommand, WINDOWS_SITE_ARGV_RUNNER } from './run-tool.ts'

/** This Node, and the npm that comes with the project, in a folder with an awkward name. */
function shippedRuntime(platform: NodeJS.Platform = process.platform) {
  // The apostrophe would end a quoted text in the shell, so each command that names this Node also
  // tests the quoting.
  const folder = path.join(testFolder(), "it's")
  mkdirSync(folder)
  symlinkSync(process.execPath, path.join(folder, 'node'))
  return new DesktopNpmRuntime({
    platform,
    nodeExecutable: path.join(folder, 'node'),
    npmCli: packageFile('node_modules/npm/bin/npm-cli.js'),
    preloadPath: packageFile('src/sites/runtime/node-preload.program.ts'),
    stateDir: path.join(folder, 'state'),
    homeDir: folder,
  })
}

/** An agent in somebody's copy of a site, with the tools for it. */
async function testAgent() {
  const { endpoint } = await scriptedHome()
  const cloning = await testCloning()
  // Calling this box throws, so a question that lands there is never answered with a yes.
  const noBox = async () => expect.fail('nobody sits there')
  Object.assign(cloning.runtime, { consent: new RepositoryConsents(path.join(testFolder(), 'trusted.json'), noBox) })
  await cloning.join()
  const { root } = await cloning.clone()
  const git = gitIn(root)
  // The agent commits in this copy through its shell, and Git needs an identity for that.
  git('config', 'user.name', 'Mei')
  git('config', 'user.email', 'mei@example.test')
  // Gone only once the host has ended what still runs there.
  const npmRuntime = shippedRuntime()
  const { root: host } = await startHost()
  // An object, because the tool's callback reads it at the time of a call: a test can set or clear
  // the refusal after the tool is registered.
  const hold = { refusal: undefined as string | undefined }
  const assertSessionCurrent = (_session: string, command?: string) => {
    if (hold.refusal && command === 'push') throw new Error(hold.refusal)
  }
  registerSiteRuntimeTool(host, npmRuntime, cloning.service)
  registerSiteGitTool(host, cloning.runtime.bootstrap, process.platform, cloning.service, assertSessionCurrent)
  // Without this entry, site_run would refuse the folder before it looks at the list of sites.
  await host.workspaceRegistry.create(root)
  const { agent } = await host.agents.create({ meta: { cwd: root } })
  // Fills in the arguments and the description unless the input brings its own. A failure comes
  // back as text after `failed: `, so tests compare success and refusal in the same way.
  const call = async (name: string, input: object, caller = agent) => {
    const { signal } = new AbortController()
    const given = { args: [], description: 'Work', ...input }
    const { result } = await host.tools.execute({ callId: '1', name, input: given, agent: caller, signal })
    const text = result.content.map((part) => (part.type === 'text' ? part.text : '')).join()
    return result.failed ? `failed: ${text}` : text
  }
  const run = (input: object) => call('site_run', { command: 'npm', ...input })
  const sync = (command: string, ...args: string[]) => call('site_git', { command, args })
  return { ...cloning, root, git, host, endpoint, agent, call, run, sync, hold }
}

/**
 * The build prints the Node path that the runtime handed down and leaves a file to commit. The
 * `&&` ties the file to the success of the first part.
 */
const MANIFEST = {
  packageManager: 'npm@11.17.0',
  scripts: { build: 'node -p process.env.VLQ_SITE_NODE && echo built > built.txt' },
}

test('an agent builds a site and brings it into the cloud, with what the desktop ships', async () => {
  const { root, git, endpoint, agent, publish } = await testAgent()
  writeFiles(root, { 'package.json': MANIFEST })
  // The remote is now ahead of the copy, so the push below can succeed only after the fetch and
  // the rebase.
  await publish({ 'theirs.html': '' })
  const use = (name: string, input: object): Reply => ({ calls: [{ name, input: { description: 'Work', ...input } }] })
  const commit = 'git add . && git commit --quiet --message=Site && git rebase --quiet origin/master'
  const script = [
    use('site_run', { command: 'npm', args: ['run', 'build'] }),
    use('site_git', { command: 'fetch', args: [] }),
    use('bash', { command: commit }),
    use('site_git', { command: 'push', args: ['origin', 'master'] }),
  ]
  // Each request to the model takes the next reply. Once the four are used up, a plain text ends
  // the turn.
  endpoint.answer(() => script.shift() ?? { text: ['Done.'] })
  agent.followup(said('Go on'))
  await agent.whenIdle()
  // The last request carries the conversation so far, so the tool results stand there in the order
  // of the calls: 0 is the build, 3 the push.
  const results = endpoint.requests
    .at(-1)!
    .body.messages.filter(({ role }: { role: string }) => role === 'tool')
    .map(({ content }: { content: unknown }) => JSON.stringify(content))
  expect(results[0]).toContain("/it's/node")
  expect(results[3]).toContain('master -> master')
  expect(git('rev-parse', 'origin/master')).toBe(git('rev-parse', 'HEAD'))
  expect(git('ls-tree', '--name-only', 'origin/master')).toContain('theirs.html')
  expect(git('show', 'origin/master:built.txt')).toBe('built')
})

test('Node and npm run only in sites that use npm, and a failure is told as one', async () => {
  const { root, run, call, host, register } = await testAgent()
  const refusal = 'failed: site_run is only available for npm websites; retain this project’s package manager'
  // The manifest is not written yet, and without it the copy does not pass as an npm site.
  expect(await run({})).toBe(refusal)
  writeFiles(root, { 'package.json': MANIFEST })
  expect(await run({ description: ' ' })).toBe('failed: Invalid site command')
  expect(await run({ args: Array(257).fill('') })).toBe('failed: Invalid site command')
  // Both lie just outside the range. The run with 180000 below covers the upper limit itself.
  for (const timeoutMs of [0, 180_001]) expect(await run({ timeoutMs })).toBe('failed: Invalid site command timeout')
  // This error comes from building the command line, before the shell tool is looked up.
  expect(await run({ args: ['a\0'] })).toBe('failed: Site command arguments cannot contain NUL')
  const permission = { sandbox_permissions: 'workspace-write', justification: 'Because' }
  expect(await run(permission)).toMatch(
    /^failed: The active shell does not support per-call sandbox approval; site_run/,
  )

  // Quotes of several kinds, a dollar sign and an empty text: each would be changed or lost if it
  // reached the shell unquoted.
  const odd = ["it's", '‘a’ "b" $HOME', '']
  // With `-e` there is no script path, so the further arguments begin at index 1. JSON writes a
  // missing variable in a list as null.
  const tell = 'console.log(JSON.stringify([process.argv.slice(1), process.env.VELQUARIN_HOME]))'
  // The tool reads process.env at each call. The null expected below therefore shows that the
  // command line removes the variable.
  vi.stubEnv('VELQUARIN_HOME', root)
  const said = await run({ command: 'node', args: ['-e', tell, ...odd], timeoutMs: 180_000 })
  expect(JSON.parse(said)).toEqual([odd, null])
  expect(await run({ command: 'node', args: ['-e', 'process.exit(3)'] })).toBe('failed: [Failed with exit code 3.]')
  expect(await run({ args: ['run', 'build'], run_in_background: true })).toContain('Runs in the background')

  register()
  // Nothing in the folder has changed since the last run: the registration is asked for anew at
  // each call.
  expect(await run({})).toBe('failed: Current workspace is not a registered website')
  // An agent without a working folder, so the very first check refuses.
  const { agent: homeless } = await host.agents.create({ meta: {} })
  expect(await call('site_run', { command: 'npm' }, homeless)).toBe('failed: site_run requires a website workspace')
})

test('Git reaches the remote for agents, and loses no commit on either side', async () => {
  const { root, git, sync, call, hold, account, host, publish, register } = await testAgent()
  // The same call makes site_run refuse the copy in the test above, while site_git goes on working
  // here.
  register()
  const refused = 'failed: site_git 只允许支持的 Git 选项、远程地址和分支参数。'
  // A plus sign lets Git move a branch without a fast-forward, and an empty source, as in
  // `:master`, deletes the branch on the remote.
  for (const [command, ...args] of [
    ['push', '--force'],
    ['push', 'origin', 'master', 'extra'],
    ['push', 'origin', '+master'],
    ['push', 'origin', ':master'],
    ['fetch', 'origin', '+master:feature'],
    ['pull', 'origin', '+master'],
  ] as const) {
    expect(await sync(command, ...args)).toBe(refused)
  }
  await publish({ 'theirs.html': '' })
  // Here the plus sign is allowed, since the target is a remote-tracking name and not a local
  // branch as in `+master:feature`.
  await sync('fetch', 'origin', '+master:refs/remotes/origin/theirs')
  expect(git('rev-parse', 'origin/theirs')).not.toBe(git('rev-parse', 'HEAD'))
  // A file that Git does not know yet is enough to stop the pull. It is cleaned away before the
  // next try.
  writeFiles(root, { 'mine.html': '' })
  expect(await sync('pull')).toContain('本地有未提交改动')
  await sync('fetch')
  git('clean', '--quiet', '--force')
  await sync('pull')
  // The name fetched earlier still marks the published commit, so equality shows that the pull has
  // brought the copy up to it.
  expect(git('rev-parse', 'origin/theirs')).toBe(git('rev-parse', 'HEAD'))
  // What Git ignores is nowhere but here.
  writeFiles(root, { '.git/info/exclude': '.env', '.env': 'mine' })
  // By default a merge in Git overwrites ignored files, so the pull has to ask for the opposite.
  // The check for uncommitted changes does not catch this file.
  await publish({ '.env': 'theirs' })
  expect(await sync('pull')).toContain('would be overwritten by merge:\n\t.env')
  expect(readFileSync(path.join(root, '.env'), 'utf8')).toBe('mine')
  testCopy(root).commit({ 'mine.html': '' })
  hold.refusal = '此任务只授权本地整合'
  expect(await sync('push')).toBe(`failed: ${hold.refusal}`)
  hold.refusal = undefined
  writeFiles(root, { '.git/hooks/pre-push': '#!/bin/sh\ntouch .git/ran\n' })
  // Git skips a hook that is not executable, and the marker file would then prove nothing.
  chmodSync(path.join(root, '.git/hooks/pre-push'), 0o700)
  // Just the first question is answered with a rejection. Later ones reach the real method again,
  // which lets the second push through.
  const asked = vi.spyOn(host.get('approvals')!, 'decide').mockResolvedValueOnce('rejected')
  expect(await sync('push')).toContain('have not allowed')
  expect(existsSync(path.join(root, '.git/ran'))).toBe(false)
  expect(asked).toHaveBeenCalledOnce()
  // The question shows the text of the hook, so whoever decides can read what would run.
  expect(asked.mock.lastCall![0].displayReason.en).toContain('hooks/pre-push = #!/bin/sh\ntouch .git/ran\n')
  // The copy lacks the last published commit, so a push to master would not be a fast-forward. A
  // new branch has no such conflict.
  expect(await sync('push', '-u', 'origin', 'HEAD:review/mine')).toContain('HEAD -> review/mine')
  expect(existsSync(path.join(root, '.git/ran'))).toBe(true)

  const { agent } = await host.agents.create({ meta: { cwd: testFolder() } })
  const fetch = { command: 'fetch' }
  expect(await call('site_git', fetch, agent)).toBe('failed: Current directory is not a registered workspace')
  expect(await call('site_git', { ...fetch, description: '' })).toBe('failed: Invalid site Git command')
  account.current = undefined
  expect(await sync('fetch')).toBe('failed: 请先登录，再重新打开站点。')
})

test('all that an agent does in one turn is done for one account', async () => {
  const { endpoint, agent, account } = await testAgent()
  const fetch: Reply = { calls: [{ name: 'site_git', input: { command: 'fetch', args: [], description: 'Fetch' } }] }
  let calls = 0
  endpoint.answer(() => {
    calls += 1
    // The account changes while the second reply is made, between two tool calls of one turn. The
    // first fetch runs before the change and the second after it, and the third request then ends
    // with the second result.
    if (calls === 2) account.current = { accountId: 'mei', tenantId: 'other' }
    return calls > 2 ? { text: ['Done.'] } : fetch
  })
  agent.followup(said('Go on'))
  await agent.whenIdle()
  const { messages } = endpoint.requests.at(-1)!.body
  expect(JSON.stringify(messages.at(-1))).toContain('账号或企业已切换，请重新打开站点后重试。')
})

test('PowerShell gets every argument as one text, and hands them on as a list', () => {
  const runtime = new DesktopNpmRuntime({
    platform: 'win32',
    nodeExecutable: 'C:\\it’s\\node.exe',
    npmCli: 'C:\\npm-cli.js',
    preloadPath: 'C:\\preload.js',
    stateDir: 'C:\\state',
    homeDir: 'C:\\home',
  })
  const text = siteRuntimeShellCommand(runtime, 'npm', ['run', "it's"], { Path: 'C:\\Windows', Velquarin_Home: 'x' })
  // PowerShell also takes typographic apostrophes for quotes, so they are doubled like the plain
  // one in `it''s`.
  expect(text).toContain("$env:VLQ_SITE_NODE = 'C:\\it’’s\\node.exe'")
  expect(text).toContain("$siteArgv = [string[]]@('C:\\npm-cli.js', 'run', 'it''s')")
  expect(text).not.toContain("VELQUARIN_HOME = '")
  // The third argument has quotes and a final backslash, which a Windows command line could take
  // apart. The variable must read as null in the inner Node, because the runner deletes it before
  // starting that.
  const args = ['-p', 'JSON.stringify([process.argv.slice(1), process.env.VLQ_SITE_RUN_ARGV])', 'a "b"\\', '‘c’']
  const env = { ...process.env, VLQ_SITE_RUN_ARGV: JSON.stringify(args) }
  const said = execFileSync(process.execPath, ['-e', WINDOWS_SITE_ARGV_RUNNER], { env, encoding: 'utf8' })
  expect(JSON.parse(said)).toEqual([args.slice(2), null])

  const bootstrap = { gitExecutable: 'C:\\git.exe', pathDirs: ['C:\\git'] }
  const git = siteGitShellCommand(bootstrap, 'win32', 'C:\\my site\\', 'push', ['origin', 'a"b'])
  const credentials = '"-c" "credential.helper=" "-c" "credential.helper=manager"'
  // The final backslash of the folder is doubled, as it would otherwise escape the closing quote.
  expect(git).toContain(`$start.Arguments = '"-C" "C:\\my site\\\\" ${credentials} "push" "origin" "a\\"b"'\n`)
  expect(git).toContain("$start.EnvironmentVariables['GIT_ASKPASS'] = ''\n")
})
