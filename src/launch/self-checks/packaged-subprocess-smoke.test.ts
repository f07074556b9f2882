import { chmodSync, rmSync } from 'node:fs'
import path from 'node:path'
import { UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { DesktopSubprocessRuntime } from '../../system/subprocess.ts'
import { packagedGitSmokeEnvironment, smokePackagedWindowsSubprocess } from './packaged-subprocess-smoke.ts'

const git = `git/win32-${process.arch}/cmd/git.exe`
const manager = `git/win32-${process.arch}/gcm/git-credential-manager.exe`
const files = [
  `site-node/${process.arch}/node.exe`,
  `${UNPACKED_SEGMENT}/lib/subprocess-runner.js`,
  `${UNPACKED_SEGMENT}/lib/site-node-preload.js`,
  git,
  manager,
  `git/win32-${process.arch}/mingw64/bin/sh.exe`,
]
/**
 * Empty contents will do, because the check looks only for existence before it starts anything.
 */
const sound = Object.fromEntries(files.map((file) => [file, '']))

function smoke(resources: string, runtime?: typeof DesktopSubprocessRuntime) {
  return smokePackagedWindowsSubprocess(resources, testFolder(), 'win32', runtime)
}

posixTest('whatever a release for Windows lacks is named, and no other way to start programs will do', async () => {
  const resources = testFolder(sound)
  // With no file missing, the default runtime gets as far as its first spawn and refuses it, as
  // this is not Windows.
  await expect(smoke(resources)).rejects.toMatchObject({
    message: `Packaged subprocess smoke failed: ${path.join(resources, git)} --version`,
    cause: { message: expect.stringContaining('direct-spawn fallback is not allowed') },
  })
  // The check names the first missing file in its own order. Removing from the last to the first
  // makes each newly removed file the one it names, although the later ones are gone too.
  for (const file of files.toReversed()) {
    rmSync(path.join(resources, file))
    const missing = `Packaged subprocess smoke missing runtime file: ${path.join(resources, file)}`
    await expect(smoke(resources)).rejects.toThrow(missing)
  }
  // On another platform the check returns before it looks at the folder, which by now lacks every
  // file.
  await smokePackagedWindowsSubprocess(resources, '', 'linux')
})

// The system's own Git takes the place of the shipped one.
test.skipIf(process.platform === 'win32').each([
  [undefined, {}],
  ['did not receive Git output', { [git]: 'echo hello' }],
  ['did not receive GCM output', { [manager]: '' }],
  ['could not start the Git credential-helper shell', { [git]: 'case $1 in -c) echo no;; *) git "$@";; esac' }],
  [`failed: `, { [git]: 'case $1 in ls-remote) echo broken >&2; exit 3;; *) git "$@";; esac' }],
])('what the shipped Git answers: %s', async (failure, fault) => {
  // A fault replaces the script of the same name. The one for -c leaves --version working, so the
  // check gets as far as the shell alias before it fails.
  const programs = { [git]: 'git "$@"', [manager]: 'echo 2.6.0', ...fault }
  const resources = testFolder(sound)
  for (const [file, script] of Object.entries(programs)) {
    writeFiles(resources, { [file]: `#!/bin/sh\n${script}` })
    chmodSync(path.join(resources, file), 0o755)
  }
  // The plain desktop runtime is passed in, since the default one would refuse to start the
  // scripts here.
  const check = smoke(resources, DesktopSubprocessRuntime)
  if (failure) await expect(check).rejects.toThrow(`Packaged subprocess smoke ${failure}`)
  else await check
})

// Names count in any case, as Git_Dir shows, and a fixed value beats an inherited one:
// GIT_TERMINAL_PROMPT goes from 1 to 0. PATH does not appear because the function returns only
// what it changes.
test('Git hears nothing of the user’s settings for it', () => {
  expect(
    packagedGitSmokeEnvironment('/home', { Git_Dir: 'a', GCM_TRACE: '1', GIT_TERMINAL_PROMPT: '1', PATH: '/bin' }),
  ).toEqual({
    Git_Dir: undefined,
    GCM_TRACE: undefined,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: path.join('/home', 'empty.gitconfig'),
    GIT_TERMINAL_PROMPT: '0',
    GCM_INTERACTIVE: 'never',
  })
})
