/*
 * Checks the desktop's command line from the arguments as typed to what is left on disk: which
 * arguments reach the host, what the install log says and whether the profile's files come back
 * after a failure. Most tests call runDesktopKvrCli in this process through run(), with a fake
 * host that plays the package manager. The others start real processes, because a true process
 * exit, the package manager itself or the layout of a packed archive cannot be faked that way. The
 * tests share no folders, but those in this process share process.exitCode, which has to be
 * cleared between runs.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { initProfile } from '@kestrove-ai/kvr-app-boot'
import { ARCHIVE_SEGMENT, PLAIN_SCRIPT_SWITCH, UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { afterEach, expect, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { packageFile } from '../common/package-paths.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { DesktopInstallRecoveryStore } from '../profiles/backups/protected-install.ts'
import { runDesktopKvrCli } from './desktop-cli.program.ts'

afterEach(() => {
  // Runs leave their exit code on the real process. A leftover one would make a later host that
  // returns normally count as failed, and would become the exit code of the test process.
  process.exitCode = undefined
})

/** A home with the profile "work", the install log's place, and the variables that a terminal hands over. */
function terminal() {
  const folder = testFolder()
  const dir = path.join(folder, 'home/profiles/work')
  initProfile(dir, ['existing'])
  const statePath = path.join(folder, 'plugin-install-recovery/state.json')
  // runDesktopKvrCli deletes the hand-over variables from the object it gets, so a test that runs
  // more than one command passes a copy, { ...env }, each time.
  const env: NodeJS.ProcessEnv = {
    KVR_HOME: path.join(folder, 'home'),
    KVR_DESKTOP_DEFAULT_PROFILE: 'work',
    KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: statePath,
    [PLAIN_SCRIPT_SWITCH]: '1',
  }
  const read = (file: string) => readFileSync(path.join(dir, file), 'utf8')
  // "none" means that no state file exists, so nothing is waiting to be verified.
  const phase = () => (existsSync(statePath) ? JSON.parse(readFileSync(statePath, 'utf8')).phase : 'none')
  return { folder, dir, env, read, phase }
}

/** Runs the command line with a host that notes its arguments and then does `work`. */
async function run(args: string[], env: NodeJS.ProcessEnv, work: () => void | Promise<void> = () => undefined) {
  // The first two entries fill the places of the executable and the script, as in process.argv;
  // the program reads and replaces what follows from index 2.
  const argv = ['app', 'desktop-cli', ...args]
  const calls: string[] = []
  // The program edits argv in place and puts it back afterwards, so the arguments have to be noted
  // at the moment of the call.
  const runCli = async () => {
    // Where the hooks for pnpm lie is of no interest.
    calls.push(
      argv
        .slice(2)
        .join(' ')
        .replace(/ --config\.globalPnpmfile=.*?\.js/, ''),
    )
    await work()
  }
  // After a host has ended the process, the program exits with the captured code, which would stop
  // the test run. This replacement notes the code and returns instead. While the host of a package
  // change runs, captureExit puts its own throwing version on top and then restores this one.
  const { exit } = process
  process.exit = ((code: number) => {
    process.exitCode = code
  }) as never
  const failure = await runDesktopKvrCli(env, async () => ({ runCli }), argv)
    .then(
      () => undefined,
      (error: Error) => error.message,
    )
    .finally(() => {
      process.exit = exit
    })
  // The final argv is returned too, so that a test can see whether options added for the host were
  // taken out again.
  return { calls, failure, after: argv.slice(2).join(' ') }
}

// The default profile goes after "plugin" but in front of other arguments, and is left out where a
// profile is named or the command has none. In "plugin remove x -- y" the extra option lands
// before "--", since what follows that would no longer be read as an option.
test.each([
  ['', '--profile work'],
  ['--dump-config', '--profile work --dump-config'],
  ['plugin list', 'plugin --profile work list'],
  ['plugin --profile=other list', 'plugin --profile=other list'],
  ['--dump-config --profile other', '--dump-config --profile other'],
  ['web --port 1', 'web --port 1'],
  ['-V', '-V'],
  ['plugin remove x -- y', 'plugin --profile work remove x --config.minimumReleaseAge=0 -- y'],
  ['plugin rm x', 'plugin --profile work rm x --config.minimumReleaseAge=0'],
])('kvr %s runs as kvr %s', async (typed, expected) => {
  const { env } = terminal()
  // Splitting the empty string gives one empty argument, so the filter is what makes the first row
  // a call without arguments.
  const { calls, after, failure } = await run(typed.split(' ').filter(Boolean), env)
  expect({ calls, failure }).toEqual({ calls: [expected], failure: undefined })
  expect(after).toBe(expected.replace(' --config.minimumReleaseAge=0', ''))
  // Nothing that the host starts may take itself for the terminal's own command line.
  expect(Object.keys(env)).toEqual(['KVR_HOME'])
})

// Variable names are compared without regard to case, as Windows treats them. The lower-case key
// therefore stands beside the upper-case one from terminal(), and two different values for one
// name are refused. Two different profiles in one plugin command are refused in the same way.
test.each([
  [{ kvr_desktop_default_profile: 'other' }, 'version', 'conflicting default profile environment values'],
  [
    { kvr_desktop_install_recovery_state_path: '/other' },
    'version',
    'conflicting KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH environment values',
  ],
  [{}, 'plugin --profile a add x --profile=b', 'conflicting plugin profile arguments'],
  [{}, 'plugin --profile ../x add x', 'invalid desktop profile name "../x"'],
  [
    { KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: '/etc/state.json' },
    'plugin add x',
    'must use the fixed private directory',
  ],
])('%j with kvr %s is refused', async (variables, typed, message) => {
  const { env } = terminal()
  const { calls, failure } = await run(typed.split(' '), { ...env, ...variables })
  // The refusal has to come before the host runs, so that nothing has been changed by then.
  expect(calls).toEqual([])
  expect(failure).toContain(message)
})

test('an add is noted for the next start; one that fails leaves the profile as it was', async () => {
  const { dir, env, read, phase } = terminal()
  const before = read('package.json')
  const change = () => writeFiles(dir, { 'package.json': { changed: true }, 'pnpm-lock.yaml': 'new' })
  // process.exit throws inside the captured host, yet the run itself does not fail: code 2 is
  // captured, the profile is restored, and the program then exits with 2. A plain error, as in
  // crash, comes out of the run as a failure.
  const fail = () => {
    change()
    process.exit(2)
  }
  const crash = () => {
    change()
    throw new Error('no network')
  }
  const add = (work: () => void) => run(['plugin', 'add', 'x'], { ...env }, work)
  const { exit } = process

  expect(await add(fail)).toMatchObject({ failure: undefined })
  expect([process.exitCode, phase(), read('package.json'), existsSync(path.join(dir, 'pnpm-lock.yaml'))]).toEqual([
    2,
    'none',
    before,
    false,
  ])
  // The 2 must go, because a host that returns without exiting is judged by process.exitCode, and
  // the run with the missing package.json below is to count as successful at first.
  process.exitCode = undefined
  expect(await add(crash)).toMatchObject({ failure: 'no network' })
  expect([phase(), read('package.json')]).toEqual(['none', before])
  // The host reports success here but has deleted the manifest, so the add still fails and the
  // file is brought back.
  const lost = await add(() => rmSync(path.join(dir, 'package.json')))
  expect(lost.failure).toContain('installed profile package.json is unavailable')
  expect([phase(), read('package.json')]).toEqual(['none', before])

  // Without a profile or a log there is nothing to note.
  await run(['plugin', 'add', 'x', '--profile'], { ...env })
  // A key with the value undefined is treated like a missing variable. The program then looks for
  // the user data by way of KVR_HOME, and this home leads to no log.
  await run(['plugin', 'add', 'x'], { ...env, KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: undefined })
  expect(phase()).toBe('none')

  expect(await add(() => process.exit(0))).toMatchObject({ failure: undefined })
  expect([process.exitCode, phase()]).toEqual([0, 'awaiting-restart'])
  const output = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  // The add before this one still awaits its restart, so this one is turned away before the host
  // is called, with exit code 1 and a message rather than an error.
  expect(await add(change)).toMatchObject({ calls: [], failure: undefined })
  expect([process.exitCode, output.mock.calls]).toEqual([
    1,
    [[expect.stringContaining('with the profile "work" first')]],
  ])
  output.mockRestore()
  expect(process.exit).toBe(exit)
})

test('a plugin that was switched off loads again once it is added anew', async () => {
  const { folder, dir, env } = terminal()
  const marks = (...disabledBundles: string[]) => ({ version: 1, profiles: [{ profileName: 'work', disabledBundles }] })
  const [own, recovery] = ['plugin-management/state.json', 'startup-recovery/state.json']
  const marked = () => [own, recovery].map((file) => JSON.parse(readFileSync(path.join(folder, file), 'utf8')))
  // The "-D" shows that options are not taken for packages: words that start with a dash are
  // dropped from the targets.
  const add = (target: string, work: () => void) => run(['plugin', 'add', target, '-D'], { ...env }, work)
  writeFiles(folder, { [own]: marks('archived', 'named'), [recovery]: marks('archived', 'named', 'other') })
  // Seen from home/profiles/work, "../../../a.tgz" is a.tgz in the test folder. That is how an add
  // which names just the archive's path is matched to the package "archived".
  writeFiles(dir, { 'package.json': { dependencies: { archived: 'file:../../../a.tgz', named: '1.0.0' } } })

  await add(path.join(folder, 'a.tgz'), () => process.exit(1))
  expect(marked()).toEqual([marks('archived', 'named'), marks('archived', 'named', 'other')])
  // The failed add left exit code 1, which would make the next host look failed, although it
  // simply returns.
  process.exitCode = undefined
  await add(path.join(folder, 'a.tgz'), () => undefined)
  expect(marked()).toEqual([marks('named'), marks('named', 'other')])
  // The add that succeeded is still waiting for a restart and would block the next one, so its
  // state is removed.
  rmSync(env.KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH!)
  await add('named@1.0.0', () => undefined)
  // A profile with no marks left loses its entry altogether, while "other", which was not added,
  // stays switched off.
  expect(marked()).toEqual([{ version: 1, profiles: [] }, marks('other')])
})

test('a removal that fails leaves the profile and its packages as they were', async () => {
  const { dir, env, read } = terminal()
  // Packages are installed again only when the profile has a lockfile; without this one the second
  // call of the host would not happen.
  writeFiles(dir, { 'pnpm-lock.yaml': 'before' })
  const before = read('package.json')
  let hasFailed: boolean
  const remove = (variables: NodeJS.ProcessEnv) =>
    run(['plugin', 'remove', 'x', '--profile=work'], { ...variables }, () => {
      // Called once more, to bring the packages back.
      if (hasFailed) return
      // This must be set before process.exit, which throws here; otherwise the repairing call
      // would fail as well.
      hasFailed = true
      writeFiles(dir, { 'package.json': {}, 'pnpm-lock.yaml': 'half' })
      process.exit(3)
    })
  // The second round has neither the log nor a default profile, which is why the command names its
  // profile itself. The rollback must work without a log too.
  for (const variables of [env, { KVR_HOME: env.KVR_HOME }]) {
    hasFailed = false
    const { calls, failure } = await remove(variables)
    expect(calls).toEqual([
      'plugin remove x --profile=work --config.minimumReleaseAge=0',
      'plugin --profile work install --frozen-lockfile',
    ])
    // The repair succeeds with a code of its own, yet 3 remains, because installAsLocked puts back
    // the exit code that it found.
    expect([failure, process.exitCode, read('package.json'), read('pnpm-lock.yaml')]).toEqual([
      undefined,
      3,
      before,
      'before',
    ])
  }
})

test('only an add needs the install log', async () => {
  const { env } = terminal()
  const statePath = env.KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH!
  mkdirSync(path.dirname(statePath))
  writeFileSync(statePath, 'damaged')
  // The removal runs although the state file cannot be read, while the add stops before the host
  // is called.
  expect(await run(['plugin', 'remove', 'x'], { ...env })).toMatchObject({ calls: [expect.any(String)] })
  expect(await run(['plugin', 'add', 'x'], { ...env })).toMatchObject({
    calls: [],
    failure: expect.stringContaining('invalid plugin install recovery state'),
  })
})

test('a host that ends the process anywhere ends it once the log is settled', () => {
  const { dir, env, phase } = terminal()
  const module = JSON.stringify(new URL('./desktop-cli.program.ts', import.meta.url))
  // Runs the command in a process of its own. The host's promise never settles and its timer keeps
  // the process alive, so the process can end only through the captured exit. The word "exit" in
  // `how` is replaced by the real call, which is then made from a timer or a promise that nobody
  // awaits.
  const end = (code: number, how: string) => {
    const script = `import { writeFileSync } from 'node:fs'
      import { runDesktopKvrCli } from ${module}
      const runCli = () => new Promise(() => {
        setInterval(() => undefined, 1000)
        writeFileSync(${JSON.stringify(path.join(dir, 'pnpm-lock.yaml'))}, 'new')
        ${how.replace('exit', `process.exit(${code})`)}
      })
      await runDesktopKvrCli(process.env, async () => ({ runCli }), ['', '', 'plugin', 'add', 'x'])`
    const args = ['--input-type=module', '-e', script]
    const { status, stderr } = spawnSync(process.execPath, args, { env, encoding: 'utf8', timeout: 60_000 })
    return { status, stderr, phase: phase(), installed: existsSync(path.join(dir, 'pnpm-lock.yaml')) }
  }
  // The failing case goes first: it leaves nothing pending, whereas the successful one leaves an
  // install that would block another add. The empty stderr shows that the error thrown to stop the
  // host is not reported.
  expect(end(3, 'setTimeout(() => exit)')).toEqual({ status: 3, stderr: '', phase: 'none', installed: false })
  expect(end(0, 'Promise.resolve().then(() => exit)')).toEqual({
    status: 0,
    stderr: '',
    phase: 'awaiting-restart',
    installed: true,
  })
})

test('what changes between an install and its restart can be taken back with it', async () => {
  const { folder, dir, env, read, phase } = terminal()
  const before = read('package.json')
  await run(['plugin', 'add', 'x'], { ...env }, () => writeFiles(dir, { 'package.json': { added: true } }))
  // A second store on the same user data and profile plays the desktop starting up while the
  // terminal is still at work.
  const nextStart = new DesktopInstallRecoveryStore({
    userData: folder,
    profileName: 'work',
    profileDir: dir,
    generationId: 'next-start',
  })
  const { failure } = await run(['plugin', 'remove', 'y'], { ...env }, async () => {
    writeFiles(dir, { 'package.json': { added: true, removing: true } })
    // The desktop may start at any moment and must not have to wait for the package manager.
    expect((await nextStart.claim()).action).toBe('verify')
    writeFiles(dir, { 'package.json': { added: true, removed: true }, 'pnpm-lock.yaml': 'new' })
    process.exit(3)
  })
  // The failed removal must not disturb the claim: the install of x is still being verified.
  expect([failure, process.exitCode, phase()]).toEqual([undefined, 3, 'verifying'])
  const { transactionId } = (await nextStart.read())!
  // Taking x back leads to the state before its add, not to the one in which the removal began, so
  // neither "added" nor the new lockfile remains.
  expect((await nextStart.restore(transactionId, 'startup-failed')).status).toBe('restored')
  expect([read('package.json'), existsSync(path.join(dir, 'pnpm-lock.yaml'))]).toEqual([before, false])
})

test('packages of a profile that was moved are installed again before they are changed', async () => {
  const { dir, env } = terminal()
  // The recorded store lies outside this profile, which marks it as moved; the link to /nowhere is
  // dangling and is to be removed as well.
  writeFiles(dir, { 'node_modules/.modules.yaml': 'virtualStoreDir: /elsewhere/node_modules/.pnpm' })
  symlinkSync('/nowhere', path.join(dir, 'node_modules/gone'))
  const repair = 'plugin --profile work install --frozen-lockfile'
  const update = ['plugin', 'update', 'x']
  const repaired = await run(update, { ...env })
  expect(repaired).toMatchObject({ calls: [repair, 'plugin --profile work update x'], failure: undefined })
  expect(readdirSync(path.join(dir, 'node_modules'))).toEqual(['.modules.yaml'])

  // The fake host does not rewrite .modules.yaml, so the profile still counts as moved and is
  // repaired again. This time the repair ends with 1, and the update itself must not be run.
  const failed = await run(update, { ...env }, () => process.exit(1))
  expect(failed).toEqual({
    calls: [repair],
    failure: 'kvr-desktop: moved profile dependency repair failed (exit 1)',
    after: 'plugin --profile work update x',
  })
})

function start(program: string, args: string[], cwd: string, env: NodeJS.ProcessEnv) {
  // Nothing is expected to listen at this registry address, so a package that would have to be
  // downloaded makes the command fail instead of reaching the network.
  const nowhere = { npm_config_registry: 'http://127.0.0.1:1/', CI: 'true' }
  const options = { cwd, env: { ...process.env, ...nowhere, ...env }, encoding: 'utf8' } as const
  return spawnSync(process.execPath, ['--expose-internals', program, ...args], options)
}

/** Where no log notes what is added. */
const OUTSIDE = { KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH: undefined }

test('the program adds a local package with the shipped package manager', () => {
  const { folder, env, read, phase } = terminal()
  // The host brings such a peer, and no registry has it.
  const peerDependencies = { '@kestrove-ai/ravlin': '*' }
  // The kvr.bundle entry is what makes "extra" a plugin; "plain" lacks it, so it is installed but
  // reported as no plugin.
  const manifest = { name: 'extra', version: '1.0.0', peerDependencies, kvr: { bundle: { patch: 'patch.yml' } } }
  writeFiles(folder, {
    'extra/package.json': manifest,
    'extra/patch.yml': '[]',
    'plain/package.json': { name: 'plain' },
  })
  const program = packageFile('src/runtimes/desktop-cli.program.ts')

  expect(start(program, ['plugin', 'add', './missing'], folder, env)).toMatchObject({ status: 1 })
  expect(phase()).toBe('none')
  expect(start(program, ['plugin', 'add', './extra', './plain'], folder, env)).toMatchObject({
    status: 0,
    stderr: expect.stringMatching(/plain is no plugin: .*\n.*restart Velquarin to load extra\n$/),
  })
  expect(JSON.parse(read('package.json')).kvr.profile.bundles).toEqual(['existing', 'extra'])
  expect(phase()).toBe('awaiting-restart')
  expect(start(program, ['plugin', 'add', './extra'], folder, env)).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/^kvr-desktop: start Velquarin anew with the profile "work" first, .*\n$/),
  })
})

posixTest(
  'an archive that has gone keeps no other plugin from being added',
  () => {
    const { folder, env, read } = terminal()
    const program = packageFile('src/runtimes/desktop-cli.program.ts')
    const kvr = { bundle: { patch: 'patch.yml' } }
    // Packs a plugin, adds it and deletes the archive, so from the second add on the manifest
    // names archives that no longer exist. Without the log no install is left pending, which would
    // otherwise block the second add.
    const add = (name: string) => {
      writeFiles(folder, { [`${name}/package/package.json`]: { name, version: '1.0.0', kvr } })
      spawnSync('tar', ['-czf', `${name}.tgz`, '-C', name, 'package'], { cwd: folder })
      // No start is to try it first.
      const added = start(program, ['plugin', 'add', `./${name}.tgz`], folder, { ...env, ...OUTSIDE })
      rmSync(path.join(folder, `${name}.tgz`))
      return added
    }
    for (const name of ['one', 'two', 'three']) expect(add(name)).toMatchObject({ status: 0 })
    expect(JSON.parse(read('package.json')).kvr.profile.bundles).toEqual(['existing', 'one', 'two', 'three'])
    expect(read('node_modules/one/package.json')).toContain('one')
  },
  60_000,
)

test('a host in the packed archive finds the packages of the profile', () => {
  const { folder, dir, env } = terminal()
  const installation = path.join(folder, ARCHIVE_SEGMENT)
  for (const entry of ['package.json', 'src']) {
    // The sources are copied, not linked: Node resolves a link to its real path, and the program
    // would then not see itself inside the archive.
    cpSync(packageFile(entry), path.join(installation, entry), { recursive: true })
  }
  symlinkSync(installation, path.join(folder, UNPACKED_SEGMENT))
  const modules = path.join(installation, 'node_modules')
  mkdirSync(path.join(modules, '@kestrove-ai'), { recursive: true })
  for (const scope of ['', '@kestrove-ai']) {
    for (const name of readdirSync(packageFile('node_modules', scope))) {
      // The scope folder is made as a real one and its packages are linked one by one, which
      // leaves room for the fake kvr package written below.
      if (name !== '@kestrove-ai' && name !== 'kvr') {
        symlinkSync(packageFile('node_modules', scope, name), path.join(modules, scope, name))
      }
    }
  }
  writeFiles(modules, {
    '@kestrove-ai/kvr/package.json': {
      name: '@kestrove-ai/kvr',
      type: 'module',
      exports: { './package.json': './package.json' },
    },
    '@kestrove-ai/kvr/lib/bin.js': `
      import { createRequire } from 'node:module'
      export const runCli = async () => console.log(createRequire(${JSON.stringify(path.join(dir, 'ravlin.yml'))}).resolve('semver'))
    `,
  })
  const { stdout, stderr } = start(
    path.join(installation, 'src/runtimes/desktop-cli.program.ts'),
    ['list'],
    folder,
    env,
  )
  expect(stderr).toBe('')
  // The fake host looks semver up from a file in the profile's folder, which works only if the
  // profile's package resolver was in place before the host was loaded.
  expect(stdout).toContain(path.join('semver', 'index.js'))
})
