/*
 * Pins down what a browser on Linux inherits: desktop variables but no credentials, and a UTF-8
 * LC_CTYPE where the locale lacks one.
 */
import { expect, test } from 'vitest'
import { browserEnvironment } from './environment.ts'

test('the browser inherits its user’s desktop, and no credential', () => {
  const desktop = { HOME: '/home/li', XAUTHORITY: '/run/xauth', SSH_AUTH_SOCK: '/run/ssh', LANG: 'de_DE.UTF-8' }
  // The first two fall by name, the others by the password in their address.
  const credentials = {
    KVR_LLM_API_KEY: 'a',
    GITHUB_TOKEN: 'b',
    DATABASE_URL: 'postgres://li:c@localhost/work',
    https_proxy: 'http://li:d@proxy:8080',
  }
  expect(browserEnvironment({ ...desktop, ...credentials }, 'linux')).toEqual(desktop)
})

test.each([
  [{}, { LC_CTYPE: 'C.UTF-8' }],
  [{ LANG: 'de_DE' }, { LANG: 'de_DE', LC_CTYPE: 'C.UTF-8' }],
  [
    { LC_ALL: 'POSIX', LANG: 'zh_CN.UTF-8' },
    { LANG: 'POSIX', LC_CTYPE: 'C.UTF-8' },
  ],
  [{ LC_CTYPE: 'zh_CN.utf8' }, { LC_CTYPE: 'zh_CN.utf8' }],
])('with %o it reads the names of files', (locale, expected) => {
  // toEqual skips undefined keys, so an LC_ALL that was unset needs no mention.
  expect(browserEnvironment(locale, 'linux')).toEqual(expected)
})
