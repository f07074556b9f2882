/*
 * Lays out one release in a temporary folder and tries it from outside: as a running desktop, on
 * the command line, through its own checks, and by packing another. The tests share `folder` and
 * `release`, so a test that damages the release has to mend it, and leftovers are looked for in
 * `folder` by name. `run` turns each finished program into a single string with the exit code in
 * front, which the expectations then match. The two tables near the end each list one damage per
 * row, and `refuses` expects the check to fail with the message that belongs to it.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { globSync, mkdtempSync, readFileSync, realpathSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir, userInfo } from 'node:os'
import path from 'node:path'
import { ARCHIVE_SEGMENT, PLAIN_SCRIPT_SWITCH, UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { layOutRelease, type Release } from '../scripts/packaged-layout.ts'
import { writeFiles } from '../src/common/test-folder.ts'
import { machine } from './desktop.ts'

/**
 * The temporary folder can lie behind a link, as on macOS. The resolved path is the one that
 * programs print, so their output can be compared with it.
 */
const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'velquarin-release-')))
let release: Release

// Done once for the whole file, since each test works on the same release.
beforeAll(async () => {
  release = await layOutRelease(folder)
})
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))

// On other systems a release tells the user's other programs of itself.
const canTry = process.platform === 'linux' && userInfo().shell?.endsWith('/bash')

test.runIf(canTry)(
  'a release finds the tools of the login shell, and the models that subagents were allowed earlier',
  async () => {
    const { start, home, hostHome } = machine()
    // Bash reads this file only as a login shell. `$HOME` is left for the shell to fill in, so
    // both variables reach the desktop only if it has asked such a shell.
    writeFileSync(path.join(home, '.bash_profile'), 'export PATH="$HOME/tools:$PATH" NVM_DIR=/nvm')
    writeFileSync(
      path.join(hostHome, 'settings.yaml'),
      'subagent-model-selection: { enabled: true, allowedModels: [{ provider: kestrove, model: fast }] }',
    )
    const patch = path.join(hostHome, 'ravlin.patch.yml')
    const subagents = path.join(hostHome, 'subagents.mjs')
    writeFileSync(subagents, 'export const apply = () => undefined')
    // Says the opposite of `settings.yaml`: switched off, with no models. The test expects the
    // values of `settings.yaml` to win.
    const config = { enabled: false, allowedModels: [] }
    const rows = [{ insert: [{ id: 'subagent-model-selection-settings', name: subagents, config }] }]
    // The new row goes behind those that the patch already has. It is written as JSON, which is
    // valid YAML too, so the file can be parsed again in the same way.
    writeFileSync(patch, JSON.stringify([...JSON.parse(readFileSync(patch, 'utf8')), ...rows]))

    const main = path.join(release.archive, 'lib', 'main.js')
    // A path relative to the working directory goes in, and the absolute `hostHome` is expected
    // back from the environment of the running desktop.
    const desktop = await start({ KVR_HOME: path.relative('', hostHome) }, main)
    await desktop.healthy()
    const found = await desktop.run(({ ctx }) => ({
      home: process.env.KVR_HOME,
      tools: process.env.PATH?.includes(`${process.env.HOME}/tools:`),
      nvm: process.env.NVM_DIR,
      subagents: ctx
        .get('settings')
        ?.describe()
        .find(({ ns }) => ns === 'subagent-model-selection-settings')?.value,
    }))
    expect(found).toEqual({
      home: hostHome,
      tools: true,
      nvm: '/nvm',
      subagents: { enabled: true, allowedModels: [{ provider: 'kestrove', model: 'fast' }] },
    })
  },
)

/** Runs a check of the release; answers what it wrote, with the exit code first. */
function run(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<string> {
  // What a test gives replaces variables of the same name; the rest comes from whoever runs the
  // tests.
  const options = { cwd: folder, env: { ...process.env, ...env } }
  // A failing program does not reject, because its failure is an answer too. Exit code 3 with `a`
  // on the output and `b` on the error output gives `3 ab`; a program that cannot be started gives
  // the name of the error, such as `ENOENT`, in place of the code.
  return new Promise((resolve) =>
    execFile(program, args, options, (error, stdout, stderr) => resolve(`${error?.code ?? 0} ${stdout}${stderr}`)),
  )
}

/**
 * Runs a script with the release's own executable. The temporary files go to `folder`, where a
 * test can find what is left of them.
 */
const checkRuntime = () =>
  run(release.executable, [path.join(release.archive, 'lib', 'packaged-runtime-smoke.js')], {
    [PLAIN_SCRIPT_SWITCH]: '1',
    TMPDIR: folder,
  })
const checkRecovery = () => run(release.command, ['--verify-recovery-ui'], { HOME: folder, TMPDIR: folder })

const onLinux = test.skipIf(process.platform !== 'linux')

onLinux('a sound release passes its checks, which leave nothing behind', async () => {
  // The first answer has to match whole, so a single warning on the error output would fail it.
  // The second may go on after its two lines.
  expect(await Promise.all([checkRuntime(), checkRecovery()])).toEqual([
    '0 KVR_PACKAGED_RUNTIME_OK',
    expect.stringMatching(/^0 RECOVERY_UI_LOADED\nRECOVERY_UI_FALLBACK_OK nativeDialog=false\n/),
  ])
  expect(globSync('{kvr-packaged,vlq-recovery,.config}*', { cwd: folder })).toEqual([])
})

onLinux('a release answers what it is asked, adds a plugin, and packs the traces of its own runs', async () => {
  const home = path.join(folder, 'home')
  const env = { HOME: home, XDG_CONFIG_HOME: '', KVR_HOME: '' }
  const own = path.join(home, '.config', 'Velquarin')
  const velquarin = (...args: string[]) => run(release.command, args, env)
  expect(await velquarin('--version')).toMatch(/^0 \d+\.\d+\.\d+\n$/)
  expect(await velquarin('--help')).toMatch(/^0 Usage: velquarin [\s\S]*plugin add/)

  writeFiles(home, {
    '.config/Velquarin/kvr-home/profiles/desktop/package.json': { kvr: { profile: { bundles: [] } } },
    'greeting/package.json': { name: 'greeting', version: '1.0.0', kvr: { bundle: { patch: 'rows.yml' } } },
  })
  expect(await velquarin('plugin', 'add', path.join(home, 'greeting'))).toMatch(
    /^0 .*restart Velquarin to load greeting/s,
  )
  // Reads the file anew with each call, as it is compared after adding and again after removing.
  const manifest = () => readFileSync(path.join(own, 'kvr-home/profiles/desktop/package.json'), 'utf8')
  expect(manifest()).toContain('greeting')
  expect(await velquarin('plugin', 'remove', 'greeting')).toMatch(/^0 /)
  expect(manifest()).not.toContain('greeting')

  // Tries both ways in: the command of the release, and Node with the script from the archive. The
  // first entry is the program, the others are its arguments.
  for (const args of [[release.command], [process.execPath, path.join(release.archive, 'lib', 'bin.js')]]) {
    const [program, ...script] = args
    expect(await run(program!, [...script, '--export-diagnostics'], env)).toContain(`0 ${own}/diagnostics/`)
  }
})

onLinux('only a release that passes its checks takes the place of another, and nothing else makes room', async () => {
  const place = path.join(folder, 'packed')
  // `/bin/false` ends at once with a failure, so the recovery page cannot load and packing has to
  // stop at its check.
  const pack = () => run(process.execPath, [path.resolve('scripts/pack.mjs'), place], { KVR_CHROMIUM: '/bin/false' })
  writeFiles(place, { 'resources/app-update.yml': '' })
  expect(await pack()).toMatch(/^1 .*No release was made: .*Recovery page settled before readiness/s)
  // The pattern also covers neighbours such as `packed.unchecked`, so it shows both that the old
  // file is still there and that no half-made release lies beside it.
  expect(globSync('packed*/**/*.yml', { cwd: folder })).toEqual(['packed/resources/app-update.yml'])
  rmSync(place, { recursive: true })
  writeFiles(place, { 'thesis.txt': '' })
  expect(await pack()).toContain(`${place} is no release, and stays as it is.`)
  expect(globSync('packed*/*', { cwd: folder })).toEqual(['packed/thesis.txt'])
})

onLinux('a release has files of its own where people edit them, and an interrupted one is removed', async () => {
  const pack = execFile(process.execPath, [path.resolve('scripts/pack.mjs'), path.join(folder, 'interrupted')])
  // Listens before the process is killed, since an `exit` that came earlier would be missed.
  const ended = once(pack, 'exit')
  const laidOut = path.join(folder, 'interrupted.unchecked')
  await vi.waitFor(() => statSync(path.join(laidOut, 'velquarin')))
  const patch = 'ravlin.patch.yml'
  // Different inode numbers mean a real copy. With a hard link, editing the file in the release
  // would change the one in the sources as well.
  expect(statSync(path.join(laidOut, 'resources', ARCHIVE_SEGMENT, patch)).ino).not.toBe(statSync(patch).ino)
  pack.kill()
  // Exit code 1 without a signal means that the script caught the signal and ended by itself.
  // Killed outright it would give `null` and `SIGTERM`.
  expect(await ended).toEqual([1, null])
  expect(globSync('interrupted*', { cwd: folder })).toEqual([])
})

/** What the release's store of conversations does after it has opened an old one. */
const onOpen = (work: string) =>
  `const open = persistence.open.bind(persistence)
  persistence.open = async (id) => {
    const log = await open(id)
    const { rmSync, appendFileSync } = process.getBuiltinModule('fs')
    const folder = root + '/_no-cwd/' + id + '/'
    ${work}
    return log
  }
  ctx.provide(`

const host = 'node_modules/@kestrove-ai'
const bot = 'node_modules/@velquarin/vlq-qz-bot'
const logs = `${host}/kvr-session-persistence-jsonl/lib/index.js`

/** One file has another text in one place, or is gone. */
type Breakage = [failure: string, files: string, from?: string, to?: string]

/**
 * A row without `from` takes the whole file or folder away. In the others `$&` stands for the text
 * that was found, so `isLoopback(host) {` gets `return false` right behind it. `onOpen` ends with
 * `ctx.provide(`, the text it replaces, so the changed `open` is in place before the store is
 * offered.
 */
const ofRuntime: Breakage[] = [
  ['could not resolve kvr-plugin-browser', 'node_modules/kvr-plugin-browser/lib/index.js'],
  ['Could not import the built-in QZ BOT entry', `${bot}/lib/index.js`, '  apply,'],
  ['Could not import the built-in QZ BOT host and its modules', `${bot}/index.js`],
  [
    'import the packaged knowledge plugin host',
    'node_modules/kvr-plugin-knowledge/lib/index.js',
    '',
    'import "gone"\n',
  ],
  ['could not load the pseudo-terminal binding', 'node_modules/@lydell/node-pty-*/pty.node'],
  ['could not load the image-processing binding', 'node_modules/@img/sharp-*/lib/*.node'],
  ['could not execute the text search program', 'node_modules/@vscode/ripgrep-*/bin/rg'],
  ['could not execute the text search program', `../${UNPACKED_SEGMENT}`],
  ['through the file-lock binding', 'node_modules/durable-files/lib/index.js', 'new DatabaseSync(', 'new Missing('],
  [
    'migrate the V2 session to V4',
    logs,
    'ctx.provide(',
    onOpen('log.info = { header: { ...log.header, version: 3 } }'),
  ],
  ['did not migrate the legacy code preset to ptc', logs, '? "ptc"', '? "code"'],
  ['did not publish the V4 session log', logs, 'ctx.provide(', onOpen('rmSync(folder + "session.v4.jsonl")')],
  ['the original V2 session log', logs, 'ctx.provide(', onOpen('appendFileSync(folder + "session.v2.jsonl", " ")')],
  ['local UI must bypass the proxy', `${host}/kvr-http-proxy/lib/index.js`, 'isLoopback(host) {', '$& return false'],
]

const chunks = 'lib/chunks/*.js'
const reveal = 'if (!this.#options.hidden) this.#revealWhenWanted(window)'
/**
 * These texts have to match the built chunks exactly, line breaks and indentation included. In the
 * last row `await show(x)` becomes `0; void (x)`: the code still parses, but the dialog is never
 * called.
 */
const ofRecovery: Breakage[] = [
  ['page settled before readiness (unavailable)', chunks, '.handleScheme(NATIVE_UI_SCHEME', '.handleScheme("other"'],
  ['Recovery acceptance window should be hidden', chunks, reveal, 'window.show()'],
  ['actions did not reach the main process', chunks, 'this.#finish(action.action)', 'this.#finish("restart")'],
  ['Missing protocol did not trigger fallback', chunks, 'this.#finish("unavailable")', 'this.#finish("quit")'],
  ['Invalid native recovery defaults', chunks, '[change.label] : []],\n        defaultId: 1', '[] : []], defaultId: 0'],
  ['Native fallback was not called exactly once', chunks, 'await show(', '0; void ('],
]

onLinux.each(ofRuntime)('a release is refused: %s', (...breakage) => refuses(checkRuntime, ...breakage))
onLinux.each(ofRecovery)('its recovery is refused: %s', (...breakage) => refuses(checkRecovery, ...breakage))

async function refuses(check: () => Promise<string>, ...[failure, files, from, to = '']: Breakage) {
  // A pattern can match many chunks, and only those that contain the text are damaged. Without a
  // text each match counts, and none is read, as some are binaries.
  const isMeant = (file: string) => from === undefined || readFileSync(file, 'utf8').includes(from)
  // Some package managers install the same part for several kinds of Linux.
  const broken = globSync(path.join(release.archive, files)).filter(isMeant)
  // If a build no longer has the file or the text, nothing would be damaged; this tells so before
  // the check runs.
  expect(broken).not.toEqual([])
  for (const file of broken) {
    // The sound file is kept under another name, which works for a folder too. Without `from`
    // nothing takes its place.
    renameSync(file, `${file}.sound`)
    if (from !== undefined) writeFileSync(file, readFileSync(`${file}.sound`, 'utf8').replace(from, to))
  }
  try {
    const said = await check()
    expect(said).toMatch(/^1 /)
    expect(said).toContain(failure)
    // A check that fails must not report success on the way.
    expect(said).not.toContain('_OK')
  } finally {
    // Mends the release even when an expectation has failed, since the next row starts from the
    // same one. `force` is for files that were only taken away and have no damaged copy.
    for (const file of broken) {
      rmSync(file, { force: true })
      renameSync(`${file}.sound`, file)
    }
  }
}
