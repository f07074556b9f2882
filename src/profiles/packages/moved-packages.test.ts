/*
 * Writes a profile as if it came from another user and a shallower folder, adopts it, then reads
 * back the store path and where the links lead.
 */
import { mkdirSync, readFileSync, realpathSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { adoptMovedPackages } from './moved-packages.ts'

posixTest('a profile from elsewhere finds its linked plugins, and takes packages from the store of this user', () => {
  const folder = testFolder({ 'mine/package.json': {} })
  const profile = path.join(folder, 'home/profile')
  const modules = path.join(profile, 'node_modules')
  const state = path.join(modules, '.modules.yaml')
  const write = (storeDir: string) => {
    const dependencies = { mine: `link:${folder}/mine`, gone: `link:${folder}/gone`, other: '1.0.0' }
    mkdirSync(modules, { recursive: true })
    writeFiles(profile, {
      'package.json': { dependencies },
      'node_modules/.modules.yaml': { layoutVersion: 5, storeDir },
    })
  }
  const storeAfterMove = () => {
    // Without `PNPM_HOME`, the store lies under `XDG_DATA_HOME`, and `v11` is carried over from
    // the old path.
    adoptMovedPackages(profile, { XDG_DATA_HOME: '/here' })
    return JSON.parse(readFileSync(state, 'utf8'))
  }
  write('/home/other/.local/share/pnpm/store/v11')
  // From `node_modules`, `../../mine` leads to `home/mine`, one level short of the real folder, so
  // the link dangles until it is made anew from the manifest.
  for (const name of ['mine', 'gone', 'other']) symlinkSync(`../../${name}`, path.join(modules, name))
  expect(storeAfterMove()).toEqual({ layoutVersion: 5, storeDir: '/here/pnpm/store/v11' })
  expect(realpathSync(path.join(modules, 'mine'))).toBe(path.join(folder, 'mine'))
  expect(() => realpathSync(path.join(modules, 'gone'))).toThrow('ENOENT')
  // Not a user's usual place: `.local/share`, `Library` or `Local` does not come before
  // `pnpm/store`.
  for (const kept of [
    path.join(folder, 'pnpm/store/v11'),
    '/media/drive/.pnpm-store/v11',
    '/media/drive/pnpm/store/v11',
  ]) {
    mkdirSync(path.join(folder, 'pnpm/store/v11'), { recursive: true })
    write(kept)
    expect(storeAfterMove().storeDir).toBe(kept)
  }
})
