import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import {
  initProfile,
  loadLayeredEnv,
  readProfileManifest,
  resolveProfileDir,
  writeProfileManifest,
} from '@kestrove-ai/kvr-app-boot'
import { afterAll, expect, test, vi } from 'vitest'

const home = await mkdtemp(path.join(tmpdir(), 'profile-'))
afterAll(() => rm(home, { recursive: true, force: true }))

test('a profile directory never leaves the home', () => {
  expect(resolveProfileDir('工作 1', '/h')).toBe(path.resolve('/h/profiles/工作 1'))
  for (const name of ['', '.', '..', 'a/b', '..\\x', 'a\0'])
    expect(() => resolveProfileDir(name, home)).toThrow('invalid profile name')
})

test('a new profile lists its bundles, and its manifest is replaced whole', async () => {
  const dir = resolveProfileDir('new', home)
  initProfile(dir, ['a', 'b'])
  const manifest = readProfileManifest('app', dir)
  expect(manifest).toMatchObject({ name: 'kvr-profile-new', kvr: { profile: { bundles: ['a', 'b'] } } })
  writeProfileManifest(dir, { ...manifest, extra: 1 })
  expect(readProfileManifest('app', dir)).toEqual({ ...manifest, extra: 1 })
  for (const text of ['{', '[]', 'null']) {
    await writeFile(path.join(dir, 'package.json'), text)
    expect(() => readProfileManifest('app', dir)).toThrow('app: ')
  }
})

test('the launch environment looks into the process, then the working directory, then the home', async () => {
  const cwd = path.join(home, 'cwd')
  await mkdir(cwd)
  await writeFile(path.join(cwd, '.env'), 'LAYER_A=cwd\nLAYER_B="cwd # b"\n')
  await writeFile(path.join(home, '.env'), 'LAYER_B=home\nLAYER_C=home\n')
  vi.stubEnv('KVR_HOME', home)
  vi.stubEnv('LAYER_A', 'process')
  const environment = loadLayeredEnv('app', cwd)
  vi.unstubAllEnvs()
  expect(['LAYER_A', 'LAYER_B', 'LAYER_C', 'LAYER_D'].map((name) => environment.get(name)?.value)).toEqual([
    'process',
    'cwd # b',
    'home',
    undefined,
  ])
  expect(environment.get('LAYER_C')?.source).toBe(path.join(home, '.env'))
})
