import { expect, test } from 'vitest'
import { de } from '../texts/de.ts'
import { failureText } from './failure-text.ts'

test.each([
  [
    'a.com cannot be reached at http://a.com/v1 (ENOTFOUND).',
    'a.com ist unter http://a.com/v1 (ENOTFOUND) nicht erreichbar.',
  ],
  ['a.com answered with the status 500: Oh.', 'a.com hat mit dem Status 500 geantwortet: Oh.'],
  ['a.com refused the key.', 'a.com hat den Schlüssel abgelehnt.'],
  ['working-directory: directory does not exist: "/a b"', 'Der Ordner "/a b" existiert nicht.'],
  ['Something else', 'Something else'],
])('%s', (message, text) => {
  const t = (key: string, values: Record<string, unknown> = {}) =>
    ((de as Record<string, string>)[key] ?? key).replace(/\{(\w+)\}/g, (_, name) => String(values[name]))
  expect(failureText(message, t)).toBe(text)
  expect(failureText(message, (key) => key)).toBe(message)
})
