/*
 * Checks which files `askForOwnPrograms` takes for programs of the application, and that one kept
 * answer settles a folder for good. The test builds a data folder with three profiles and a linked
 * plugin, then sends paths through the `files/change` waterfall.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { packageRoot } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import { askForOwnPrograms } from './own-programs.ts'

test('agents change what the next start loads after one yes for each folder, and all else as before', async () => {
  const work = testFolder({
    'data/profiles/desktop/package.json': {},
    'data/profiles/damaged/package.json': '{',
    'data/profiles/games/package.json': { dependencies: { dice: 'link:../../../plugins/dice', gone: 'link:/gone' } },
    'plugins/dice/index.js': '',
  })
  const packages = path.join(work, 'data/profiles/games/node_modules')
  mkdirSync(packages)
  // Windows makes a junction without special rights; other platforms ignore the type.
  symlinkSync(path.join(work, 'plugins/dice'), path.join(packages, 'dice'), 'junction')
  // Set before `start`, as the file of answers gets its path when `askForOwnPrograms` is called.
  vi.stubEnv('KVR_HOME', path.join(work, 'data'))
  const start = () => {
    const host = new Context()
    // The others are asked only once nothing is left to say here.
    host.on('files/change', async () => ({}), { global: true })
    askForOwnPrograms(host)
    return (file: string) => host.waterfall('files/change', file, async () => undefined)
  }

  const ask = start()
  // Maps a changed file to the folder that the question must name. For `c.js` that is the
  // outermost `node_modules`, which counts because `plugins` above it holds the linked `dice`.
  const loaded = {
    [path.join(packageRoot, 'lib/main.js')]: packageRoot,
    [path.join(packageRoot, '../node_modules/ws/index.js')]: path.join(packageRoot, '../node_modules'),
    [path.join(work, 'plugins/dice/index.js')]: path.join(work, 'plugins/dice'),
    [path.join(work, 'plugins/node_modules/a/node_modules/b/c.js')]: path.join(work, 'plugins/node_modules'),
    [path.join(work, 'node_modules/kvr-plugin-browser/index.js')]: path.join(work, 'node_modules'),
  }
  for (const [file, folder] of Object.entries(loaded)) {
    const { permission, keep } = await ask(file)
    expect(permission).toMatchObject({ detail: folder, isForGood: true })
    await keep()
    expect(await ask(file), file).toEqual({})
  }
  // A new context has no memory of the answers, so these must come from the file.
  for (const file of Object.keys(loaded)) expect(await start()(file), file).toEqual({})
  for (const file of ['package.json', 'plugins/notes.md', 'shop/node_modules/a/b.js'])
    expect(await ask(path.join(work, file)), file).toEqual({})
})
