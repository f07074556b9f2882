import { expect, test } from 'vitest'
import { de } from '../texts/de.ts'
import { zh } from '../texts/zh.ts'
import { delayText, failureText } from './failure-text.ts'

const speak =
  (texts: object) =>
  (key: string, values: Record<string, unknown> = {}) =>
    ((texts as Record<string, string>)[key] ?? key).replace(/\{(\w+)\}/g, (_, name) => String(values[name]))

test.each([
  [
    'a.com cannot be reached at http://a.com/v1 (ENOTFOUND).',
    'a.com ist unter http://a.com/v1 nicht erreichbar (ENOTFOUND).',
  ],
  [
    'a.com cannot be reached at http://a.com/v1 (ECONNREFUSED). Start it, or correct its address in the settings.',
    de['failure.{name} cannot be reached at {address} ({code}). Start it, or correct its address in the settings.']
      .replace('{name}', 'a.com')
      .replace('{address}', 'http://a.com/v1')
      .replace('{code}', 'ECONNREFUSED'),
  ],
  ['a.com answered with the status 500: Oh.', 'a.com hat mit dem Status 500 geantwortet: Oh.'],
  [
    'a.com refused the key: No. Enter its key again in the settings.',
    'a.com hat den Schlüssel abgelehnt: No. Geben Sie ihn in den Einstellungen neu ein.',
  ],
  ['working-directory: directory does not exist: "/a b"', 'Der Ordner "/a b" existiert nicht.'],
  ['Something else', 'Something else'],
])('%s', (message, text) => {
  expect(failureText(message, speak(de))).toBe(text)
  expect(failureText(message, (key) => key)).toBe(message)
})

test('a folder of Windows is named as its user knows it', () => {
  const message = `working-directory: directory does not exist: ${JSON.stringify('\\\\server\\a b')}`
  expect(failureText(message, speak(de))).toBe('Der Ordner "\\\\server\\a b" existiert nicht.')
})

test('a reason has the signs of the language around it', () => {
  const inChinese = (message: string) => failureText(message, speak(zh))
  expect(failureText('茶 answered with the status 500: Oh.', speak(de))).toBe(
    '茶 hat mit dem Status 500 geantwortet: Oh.',
  )
  expect(inChinese('a.com answered with the status 500: Oh.')).toBe('a.com 返回了状态 500：Oh。')
  expect(inChinese('a.com refused the key. Enter its key again in the settings.')).toMatch(/^[^.]*a\.com[^.]*。[^.]+$/)
})

test('Chinese tells in one sentence why a model is asked once more', () => {
  const delayed = (reason: string) => delayText(reason, speak(zh))
  expect(delayed('a.com cannot be reached at http://a.com/v1 (UND_ERR_SOCKET).')).toBe(
    '无法连接到 a.com（http://a.com/v1），正在重试…',
  )
  expect(delayed('Something else.')).toBe('Something else，正在重试…')
})
