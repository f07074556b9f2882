/*
 * Installs a shipped Git from small trees in temporary folders and checks which directory, search
 * path entries and errors come out. The Windows cases only name win32 as the platform and work on
 * the real file system, so on a POSIX machine a junction is a plain symbolic link. They share one
 * builder, through which a test can replace single file operations, and several install again to
 * see what a later start makes of the view that an earlier one left.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, cpSync, existsSync, readdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { posixTest } from '../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../common/test-folder.ts'
import { installDesktopGitRuntime, resolveDesktopGitRuntimeDir } from './git-runtime.ts'
import { desktopGitRuntimeAliasRoots, gitViewFileSystem } from './git-runtime-alias.ts'

/**
 * The marker, the two programs that the install looks for, and an empty settings file that a test
 * can alter without touching a program.
 */
const WINDOWS_TREE = {
  'version.json': '{"git":"2"}',
  'cmd/git.exe': 'git',
  'gcm/git-credential-manager.exe': 'gcm',
  'etc/gitconfig': '',
}

// The home directory is stubbed below and decides how closely a view is compared, so it must not
// leak into the next test.
afterEach(() => vi.unstubAllEnvs())

/** A staged tree whose path no Windows shell would search, and a place for views of it. */
function windowsRuntime(tree: Record<string, unknown> = WINDOWS_TREE) {
  const folder = testFolder()
  // A single character outside ASCII is enough to make the install look for a view; with a plain
  // name it would return the staged tree at once.
  const staged = path.join(folder, '程序')
  const root = path.join(folder, 'views')
  writeFiles(staged, tree)
  // On POSIX homedir() follows HOME, so the views now lie outside the home directory and must
  // match the staged tree, not just carry its marker.
  vi.stubEnv('HOME', '/home/other')
  const install = (fileSystem: Partial<typeof gitViewFileSystem> = {}, aliasRoots = [root]) =>
    installDesktopGitRuntime({
      platform: 'win32',
      runtimeDir: staged,
      aliasRoots,
      aliasFileSystem: { ...gitViewFileSystem, ...fileSystem },
      environment: {},
      // The programs in the tree are plain text and could not start, so the self-check is answered
      // here.
      run: () => ({ status: 0 }),
    })
  return { staged, root, install }
}

/**
 * Stands in for a file operation that fails, and also shows that an operation was not needed: a
 * start that relied on it would end with another result.
 */
const refuse = () => {
  throw new Error('refused')
}

posixTest('where the shipped Git lies', () => {
  expect(resolveDesktopGitRuntimeDir({ VLQ_GIT_RUNTIME_DIR: ' /git ' }, '/resources')).toBe('/git')
  expect(resolveDesktopGitRuntimeDir({ VLQ_GIT_RUNTIME_DIR: ' ' }, '/resources', 'darwin', 'arm64')).toBe(
    '/resources/git/darwin-arm64',
  )
  // With neither the variable nor a resources folder, the path falls back to the package's own
  // folder, with the platform once as a folder and once in the name.
  expect(resolveDesktopGitRuntimeDir({}, undefined, 'win32', 'x64')).toMatch(
    /\/\.local\/git-runtime\/win32\/win32-x64$/,
  )
})

test('views lie in local folders with plain names', () => {
  const roots = (LOCALAPPDATA: string) =>
    desktopGitRuntimeAliasRoots({ LOCALAPPDATA, ProgramData: ' C:\\ProgramData ' }, 'win32')
  const shared = 'C:\\ProgramData\\velquarin\\git-runtime'
  expect(roots('d:/Users/me')).toEqual(['d:\\Users\\me\\velquarin\\git-runtime', shared])
  // One has characters outside ASCII, one is a network path without a drive letter, and one is
  // empty; each drops out and leaves the shared folder.
  for (const unusable of ['C:\\Users\\张三', '\\\\server\\share\\me', '']) expect(roots(unusable)).toEqual([shared])
  expect(desktopGitRuntimeAliasRoots({ LOCALAPPDATA: 'C:\\a' }, 'darwin')).toEqual([])
})

posixTest('the shipped Git comes first on the search path once it has run', () => {
  // Uses only what the shell has built in, because the self-check passes a search path with
  // nothing but the runtime's own directories.
  const script = `#!/bin/sh\necho "$1 in $PATH" > "\${0%/*}/../ran"\n`
  const runtimeDir = testFolder({ 'bin/git': script, 'libexec/git-core/git-credential-manager': '' })
  chmodSync(path.join(runtimeDir, 'bin/git'), 0o755)
  const environment = { PATH: '/usr/bin' }
  const runtime = installDesktopGitRuntime({ platform: 'darwin', runtimeDir, environment })
  const own = `${runtimeDir}/bin:${runtimeDir}/libexec/git-core`
  expect(spawnSync('cat', [path.join(runtimeDir, 'ran')], { encoding: 'utf8' }).stdout).toBe(`--version in ${own}\n`)
  expect(environment.PATH).toBe(`${own}:/usr/bin`)
  expect(runtime).toMatchObject({ runtimeDir, gitExecutable: `${runtimeDir}/bin/git`, pathDirs: own.split(':') })
  expect(runtime).not.toHaveProperty('runtimeAlias')
  runtime.dispose()
  // A second release must not take anything more from the search path.
  runtime.dispose()
  expect(environment.PATH).toBe('/usr/bin')
})

posixTest('a Git that is incomplete or does not run is not used', () => {
  const runtimeDir = testFolder({ 'bin/git': '#!/bin/sh\nexit 1\n' })
  const environment = { PATH: '/usr/bin' }
  const install = (platform: NodeJS.Platform) => () => installDesktopGitRuntime({ platform, runtimeDir, environment })
  expect(install('linux')).toThrow('git runtime is unsupported on linux')
  const manager = path.join(runtimeDir, 'libexec/git-core/git-credential-manager')
  expect(install('darwin')).toThrow(`packaged git runtime credential manager is missing: ${manager}`)
  writeFiles(runtimeDir, { 'libexec/git-core/git-credential-manager': '' })
  const failure = 'packaged git runtime failed its version self-check'
  // The file exists but may not be executed yet, so the spawn itself fails and its error becomes
  // the cause. After the chmod below Git does start, and its exit status 1 is what fails the
  // check.
  expect(install('darwin')).toThrow(
    expect.objectContaining({
      message: expect.stringContaining(failure),
      cause: expect.objectContaining({ code: 'EACCES' }),
    }),
  )
  chmodSync(path.join(runtimeDir, 'bin/git'), 0o755)
  expect(install('darwin')).toThrow(failure)
  expect(environment.PATH).toBe('/usr/bin')
})

posixTest('Windows reaches a tree with a Chinese path through a junction, made once', () => {
  const { staged, root, install } = windowsRuntime()
  const { runtimeDir, runtimeAlias, pathDirs } = install()
  expect(runtimeAlias).toEqual({ root: runtimeDir, mode: 'junction' })
  expect(path.dirname(runtimeDir)).toBe(root)
  expect(path.basename(runtimeDir)).toMatch(/^runtime-[0-9a-f]{16}$/)
  expect(realpathSync(runtimeDir)).toBe(staged)
  expect(pathDirs).toEqual([`${runtimeDir}/cmd`, `${runtimeDir}/gcm`])
  // With linking, copying and removing all refused, only the view from the first install can give
  // this result.
  expect(install({ link: refuse, copy: refuse, remove: refuse }).runtimeAlias).toEqual(runtimeAlias)
})

test.each([
  ['are refused', refuse],
  ['lead nowhere', (_target: string, file: string) => symlinkSync('/missing', file)],
])('where junctions %s, a whole copy serves, and a damaged one is made again', (_name, link) => {
  const { root, install } = windowsRuntime()
  const noJunctions = { link }
  const { runtimeDir, runtimeAlias } = install(noJunctions)
  expect(runtimeAlias?.mode).toBe('copy')
  expect(readdirSync(root)).toEqual([path.basename(runtimeDir)])
  // The copy is found again by its marker and contents, so nothing is written.
  expect(install({ ...noJunctions, copy: refuse, remove: refuse }).runtimeDir).toBe(runtimeDir)
  // Without its marker the copy no longer counts as a view, so the next start removes it and
  // copies the tree anew.
  rmSync(path.join(runtimeDir, 'version.json'))
  install(noJunctions)
  expect(existsSync(path.join(runtimeDir, 'version.json'))).toBe(true)
})

posixTest.each([
  ['its own program', 'cmd/git.exe'],
  ['its own settings', 'etc/gitconfig'],
  ['one more file', 'cmd/version.dll'],
])('a view that someone else left with the right marker and %s is not used', (_name, file) => {
  const { staged, install } = windowsRuntime()
  const view = install({ link: refuse }).runtimeDir
  // The marker stays right. For cmd/git.exe even the size does, as "git" and "bad" both have three
  // bytes, so only comparing the contents tells them apart.
  writeFileSync(path.join(view, file), 'bad')
  // The views now lie below the home directory, where the marker alone decides.
  vi.stubEnv('HOME', path.dirname(staged))
  expect(install().runtimeDir, 'in a folder of the user').toBe(view)
  vi.stubEnv('HOME', '/home/other')
  // What belongs to another user can't be removed.
  expect(install({ remove: refuse }).runtimeDir).toBe(staged)
  expect(realpathSync(install().runtimeDir)).toBe(staged)
  rmSync(view)
  // Has the same files as the staged tree, but a link counts only if it leads to the staged tree
  // itself.
  const foreign = testFolder(WINDOWS_TREE)
  symlinkSync(foreign, view)
  expect(realpathSync(install().runtimeDir)).toBe(staged)
  // Removing the link must not reach through it into the folder behind it.
  expect(readdirSync(foreign)).toContain('version.json')
})

test('a start that was overtaken uses the view of the faster one', () => {
  const { root, install } = windowsRuntime()
  // Puts a finished view in place as a faster process would, then fails as the rename onto it
  // would.
  const rename = (partial: string, view: string) => {
    cpSync(partial, view, { recursive: true })
    refuse()
  }
  const { runtimeDir, runtimeAlias } = install({ link: refuse, rename })
  expect(runtimeAlias?.mode).toBe('copy')
  expect(readdirSync(root)).toEqual([path.basename(runtimeDir)])
})

test('copies that other running starts are making are left alone', () => {
  const { root, install } = windowsRuntime()
  const view = path.basename(install().runtimeDir)
  // Removes only the link, so that the next install has to make a view and clears old partial
  // copies on the way.
  rmSync(path.join(root, view))
  const ended = spawnSync('true').pid
  const uuid = '0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b'
  const partial = (pid: number) => `${view}.partial-${pid}-${uuid}`
  // The parent is still running, so its copy stays. The other two go: one process has ended, and
  // this one is not copying when the cleanup runs, so a copy with its number is a leftover.
  for (const pid of [process.ppid, process.pid, ended]) writeFiles(root, { [`${partial(pid)}/version.json`]: '' })
  install()
  expect(readdirSync(root).sort()).toEqual([view, partial(process.ppid)])
})

test('without a usable place for a view, the staged tree itself is used', () => {
  const { staged, root, install } = windowsRuntime()
  const view = install().runtimeDir
  rmSync(view)
  // A plain file at the path of the view is left there, and that root is given up.
  writeFileSync(view, 'a file in the way')
  const other = path.join(path.dirname(root), 'other')
  expect(install({}, [path.join(root, '目录'), root]).runtimeDir).toBe(staged)
  // The name comes from the staged path and the marker, not from the root, so it is the same below
  // another root.
  expect(install({}, [root, other]).runtimeDir).toBe(path.join(other, path.basename(view)))
  const { 'version.json': _marker, ...unmarked } = WINDOWS_TREE
  expect(windowsRuntime(unmarked).install()).not.toHaveProperty('runtimeAlias')
})
