/*
 * Builds profiles whose `node_modules` holds real links, some of them dangling, and checks which
 * ones the repair removes. The first two tests call the repair directly. The last starts a child
 * process with the preloader and a small script in place of pnpm, and reads from its output what
 * was repaired and which arguments arrived.
 */
import { spawnSync } from 'node:child_process'
import { lstatSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { packageFile } from '../../common/package-paths.ts'
import { testFolder } from '../../common/test-folder.ts'
import { repairDanglingProfilePackageLinks } from './dangling-links.ts'

/** A profile with these links in `node_modules`; their targets are relative to it. */
function profileWith(links: Record<string, string>, files: Record<string, unknown> = {}): string {
  const profile = testFolder({ 'package.json': {}, 'node_modules/real/package.json': {}, ...files })
  for (const [name, target] of Object.entries(links)) {
    const link = path.join(profile, 'node_modules', name)
    mkdirSync(path.dirname(link), { recursive: true })
    symlinkSync(path.join(profile, 'node_modules', target), link)
  }
  return profile
}

posixTest('only links to packages that are gone are removed', () => {
  const profile = profileWith(
    {
      gone: '.pnpm/gone',
      '@scope/gone': '.pnpm/scoped',
      '@scope/kept': 'real',
      kept: 'real',
      mine: '../../mine',
      tool: '../../tool',
      '.bin/x': 'gone-too',
      '@linked': '.pnpm/elsewhere',
    },
    {
      'package.json': {
        dependencies: { mine: 'link:../mine', gone: '1.0.0' },
        devDependencies: { tool: 'file:../tool' },
      },
    },
  )
  expect(repairDanglingProfilePackageLinks(profile).sort()).toEqual(['@scope/gone', 'gone'])
  const modules = path.join(profile, 'node_modules')
  expect(readdirSync(modules).sort()).toEqual(['.bin', '@linked', '@scope', 'kept', 'mine', 'real', 'tool'])
  expect(readdirSync(path.join(modules, '@scope'))).toEqual(['kept'])
  // A second run finds nothing more to remove.
  expect(repairDanglingProfilePackageLinks(profile)).toEqual([])
})

posixTest('what is no profile of its own is left alone', () => {
  const profile = profileWith({ gone: '.pnpm/gone' })
  const linked = testFolder({ 'package.json': {} })
  symlinkSync(path.join(profile, 'node_modules'), path.join(linked, 'node_modules'))
  symlinkSync(profile, path.join(linked, 'profile'))
  // In turn: a linked `node_modules`, a linked profile, a folder that does not exist, and one
  // without `node_modules`.
  for (const other of [linked, path.join(linked, 'profile'), path.join(linked, 'missing'), testFolder()]) {
    expect(repairDanglingProfilePackageLinks(other)).toEqual([])
  }
  expect(lstatSync(path.join(profile, 'node_modules/gone')).isSymbolicLink()).toBe(true)
  expect(() => repairDanglingProfilePackageLinks(profileWith({}, { 'package.json': '{' }))).toThrow(SyntaxError)
})

posixTest('every pnpm run on a profile begins with the repair', () => {
  const preloader = pathToFileURL(packageFile('src', 'profiles', 'packages', 'profile-pnpm-preload.program.ts')).href
  // Stands in for pnpm, which has worker threads too: they inherit the preloader.
  const pnpm = `import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
console.log(process.argv.slice(2).join(' '))
await once(new Worker('', { eval: true, argv: ['remove', 'b'] }), 'exit')`
  // Each run gets a fresh profile, since the repair leaves no dangling links for a later one.
  const run = (...args: string[]) => {
    const profile = profileWith({ gone: '.pnpm/gone', '@scope/gone': '.pnpm/gone' }, { 'pnpm.mjs': pnpm })
    const { stdout, stderr } = spawnSync(process.execPath, ['--import', preloader, 'pnpm.mjs', ...args], {
      cwd: profile,
      encoding: 'utf8',
    })
    return { args: stdout.trim(), stderr }
  }
  // Either order will do, as the names come in the order in which the directory is read.
  const removed = expect.stringMatching(
    /^kvr-desktop: removed dangling package links: (gone, @scope\/gone|@scope\/gone, gone)\n$/,
  )
  expect(run('remove', 'a', 'b')).toEqual({
    args: expect.stringMatching(/^remove --config.minimumReleaseAge=0 --config.globalPnpmfile=.+ a b$/),
    stderr: removed,
  })
  // An install is repaired too, but its arguments stay as they were.
  expect(run('install')).toEqual({ args: 'install', stderr: removed })
  // Here `remove` is only an argument of `list`, so nothing is repaired or added.
  expect(run('list', 'remove')).toEqual({ args: 'list remove', stderr: '' })
})
