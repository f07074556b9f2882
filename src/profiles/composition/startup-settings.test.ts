/*
 * Checks that startup settings come out of YAML and JSON documents with defaults filled in, and
 * that malformed ones are refused. The refusal must not repeat what the document holds.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { parseDesktopPort, parseDesktopShellMode, readDesktopStartupSettings } from './startup-settings.ts'

const defaults = { mode: 'compatibility', port: 43120 }

// Empty text, blanks and a lone comment are all valid documents without settings. Port 0 must
// survive as a value and not be taken for a missing one.
test.each([
  ['settings.yaml', '', defaults],
  ['settings.yaml', '# only a comment', defaults],
  ['settings.yml', 'other: 1', defaults],
  ['settings.yaml', 'kvr-desktop:\n  mode: advanced\n  port: 5000', { mode: 'compatibility', port: 5000 }],
  ['settings.json', ' ', defaults],
  ['settings.json', '{"kvr-desktop": {"port": 0}}', { mode: 'compatibility', port: 0 }],
])('%s with %j', (name, text, settings) => {
  const folder = testFolder({ [name]: text })
  expect(readDesktopStartupSettings({ path: path.join(folder, name) })).toEqual(settings)
})

test('a missing document means the defaults', () => {
  expect(readDesktopStartupSettings({ path: path.join(testFolder(), 'settings.yaml') })).toEqual(defaults)
})

// A string given to `toThrow` need only be part of the message, while the pattern also demands the
// file's path.
test.each([
  ['a: [\nb: }', /^kvr-plugin-desktop: invalid settings document at .*settings.yaml: .*; /s],
  ['[]', 'kvr-plugin-desktop: settings document must be a map of namespace sections'],
  ['kvr-desktop: 1', 'kvr-plugin-desktop: kvr-desktop settings must be a map'],
])('%j is no settings document', (text, message) => {
  const folder = testFolder({ 'settings.yaml': text })
  expect(() => readDesktopStartupSettings({ path: path.join(folder, 'settings.yaml') })).toThrow(message)
})

// Each text breaks the parser right at or near the secret, where a parser's message would tend to
// quote it.
test.each([
  ['settings.yaml', 'key: sk-secret\nport: {'],
  ['settings.yaml', 'password: *secret'],
  ['settings.yaml', 'password: |secret'],
  ['settings.json', '{"key": sk-secret}'],
])('what a broken %s holds is in no message', (name, text) => {
  const file = path.join(testFolder({ [name]: text }), name)
  // The lookahead rejects `secret` anywhere after the prefix; the `s` flag extends that over line
  // breaks.
  expect(() => readDesktopStartupSettings({ path: file })).toThrow(/invalid settings document at (?!.*secret)/s)
})

test('values of another kind are refused', () => {
  // Includes the nearest integers outside the range, and a numeric string, which is not converted.
  for (const value of ['8080', -1, 65536, 1.5, null]) {
    expect(() => parseDesktopPort(value)).toThrow('kvr-desktop.port must be an integer from 0 through 65535')
  }
  // `null` does not fall back to the default, and the default itself is checked: `other` fails as
  // a fallback too.
  for (const [value, fallback] of [[null], ['other'], [undefined, 'other']]) {
    expect(() => parseDesktopShellMode(value, fallback ?? undefined)).toThrow(
      'kvr-desktop.mode must be "compatibility" or "advanced"',
    )
  }
})
