/*
 * Checks installPathDirectory on plain environment objects. The first test compares the whole
 * environment after the install and again after the release; the second changes PATH in between.
 */
import { expect, test } from 'vitest'
import { installPathDirectory } from './search-path.ts'

// A row holds its name, the platform, the directory, and the environment before and after. Where
// the last two are equal, the directory was found on the path already.
test.each<[string, NodeJS.Platform, string, NodeJS.ProcessEnv, NodeJS.ProcessEnv]>([
  ['in front', 'linux', '/own', { PATH: '/a:/b', Path: 'x' }, { PATH: '/own:/a:/b', Path: 'x' }],
  ['alone', 'linux', '/own', {}, { PATH: '/own' }],
  ['there already', 'darwin', '/own', { PATH: '/a:/own' }, { PATH: '/a:/own' }],
  ['in other letters elsewhere', 'linux', '/own', { PATH: '/OWN' }, { PATH: '/own:/OWN' }],
  ['under the name that Windows uses', 'win32', 'C:\\own', { Path: 'C:\\a' }, { Path: 'C:\\own;C:\\a' }],
  ['one variable for two', 'win32', 'C:\\own', { PATH: undefined, path: 'C:\\a' }, { path: 'C:\\own;C:\\a' }],
  ['there in other letters', 'win32', 'C:\\own', { Path: 'C:\\a;"c:\\OWN"' }, { Path: 'C:\\a;"c:\\OWN"' }],
])('a directory goes onto the search path and off again: %s', (_name, platform, directory, before, after) => {
  // The copy keeps `before` as it was for the last comparison. toStrictEqual also tells an
  // undefined variable from a missing one.
  const environment = { ...before }
  const release = installPathDirectory(environment, directory, platform)
  expect(environment).toStrictEqual(after)
  release()
  expect(environment).toStrictEqual(before)
})

test('what others put on the path stays, also when two releases run', () => {
  const environment: NodeJS.ProcessEnv = { PATH: '/a' }
  const release = installPathDirectory(environment, '/own', 'linux')
  environment.PATH = `/other:${environment.PATH}`
  release()
  expect(environment.PATH).toBe('/other:/a')
  environment.PATH = '/own:/a'
  // The second release does nothing, so the `/own` that was put there in the meantime stays.
  release()
  expect(environment.PATH).toBe('/own:/a')
})
