import { symlinkSync, utimesSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { mendedPlugins } from './plugin-notices.ts'

test('a plugin that a recovery has switched off is offered again once its own files have changed', () => {
  const disabledBundles = ['linked', 'broken', 'gone']
  const folder = testFolder({
    'startup-recovery/state.json': { version: 1, profiles: [{ profileName: 'work', disabledBundles }] },
    'profile/node_modules/broken/index.js': '',
    'linked/src/index.js': '',
    'linked/node_modules/other/index.js': '',
  })
  const profile = path.join(folder, 'profile')
  symlinkSync(path.join(folder, 'linked'), path.join(profile, 'node_modules/linked'))
  const changed = (file: string, hour: number) => utimesSync(path.join(folder, file), hour * 3600, hour * 3600)
  changed('startup-recovery/state.json', 5)
  changed('profile/node_modules/broken/index.js', 4)
  changed('linked/src/index.js', 4)
  expect(mendedPlugins(folder, 'work', profile)).toEqual([])
  changed('linked/src/index.js', 6)
  expect(mendedPlugins(folder, 'work', profile)).toEqual(['linked'])
})
