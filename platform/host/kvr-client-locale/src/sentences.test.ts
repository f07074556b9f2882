/*
 * Runs sentences through a real locale, in the way the product looks them up, and compares what
 * comes out in each language. The first test feeds whole messages to the function that `speak`
 * returns, among them several sentences joined together and messages that no table knows. The
 * second needs no locale: it goes through the tables themselves and compares the places in each
 * sentence with those in its translation.
 */
import { sentences } from '@kestrove-ai/kvr-api-remotes/sentences'
import { expect, test } from 'vitest'
import type { Language } from './languages.ts'
import { createLocale } from './locale.ts'

/**
 * Registered under 'common' but bound as 'tasks', so the translated rows pass only when the lookup
 * goes on from the bound name to 'common'.
 */
function speak(language: Language) {
  const locale = createLocale(language)
  locale.register('common', sentences)
  return locale.bind('tasks')
}

const REFUSED = 'a.com refused the key: No. Enter its key again in the settings.'
/**
 * `String.raw` keeps every backslash: four stand before "server" here, two in the expected text,
 * so the doubled ones must be undone.
 */
const GONE = String.raw`working-directory: directory does not exist: "\\\\server\\a b"`

// A message that fits no sentence comes back unchanged. 'constructor' is there because plain
// objects inherit a member of that name, which must not be taken for a translation.
test.each<[Language, string, string]>([
  ['de', 'The disk is full.', 'Der Datenträger ist voll.'],
  ['de', 'a.com cannot be reached at http://a.com/v1 (X).', 'a.com ist unter http://a.com/v1 nicht erreichbar (X).'],
  // One begins like the other.
  [
    'de',
    'a.com cannot be reached at http://a.com/v1 (X). Start it, or correct its address in the settings.',
    'a.com ist unter http://a.com/v1 nicht erreichbar (X). Starten Sie den Dienst, oder berichtigen Sie seine Adresse in den Einstellungen.',
  ],
  ['de', REFUSED, 'a.com hat den Schlüssel abgelehnt: No. Geben Sie ihn in den Einstellungen neu ein.'],
  ['zh', REFUSED, 'a.com 拒绝了密钥：No。请在设置中重新输入。'],
  ['en', REFUSED, REFUSED],
  [
    'de',
    'The conversation could not be saved. The disk is full.',
    'Die Unterhaltung konnte nicht gespeichert werden. Der Datenträger ist voll.',
  ],
  [
    'de',
    'Trust the project “a”?\nThe folder belongs to another user of this computer.\nThe disk is full.',
    'Dem Projekt „a“ vertrauen?\nDer Ordner gehört einem anderen Benutzer dieses Computers.\nDer Datenträger ist voll.',
  ],
  // What has failed needs no other beginning.
  [
    'de',
    '操作失败，请检查网络后重试。\n无法连接 Velquarin 服务，请检查网络后重试',
    'Der Dienst von Velquarin ist nicht erreichbar. Prüfen Sie Ihre Verbindung, und versuchen Sie es noch einmal.',
  ],
  // What the system says is English for nobody.
  ['en', "ENOENT: no such file or directory, open '/a'", 'There is no /a.'],
  ['en', "EPERM: operation not permitted, rename '/b.tmp' -> '/b'", 'The system does not let /b be changed.'],
  ['de', GONE, String.raw`Der Ordner "\\server\a b" existiert nicht.`],
  ['fr', 'a : b broke off its answer.', 'a : b a interrompu sa réponse.'],
  ['zh', 'A plugin says something else.', 'A plugin says something else.'],
  ['zh', 'constructor', 'constructor'],
])('in %s: %s', (language, said, text) => {
  expect(speak(language)(said)).toBe(text)
})

test.each(Object.entries(sentences))('no text in %s has a place that its sentence lacks', (_language, texts) => {
  // The closing brace is optional, so that a place left open in a translation, such as '{name', is
  // found too and differs from '{name}'.
  const places = (text: string) => text.match(/\{\w*\}?/g) ?? []
  for (const [sentence, text] of Object.entries(texts)) {
    // This goes one way: a translation may leave out a place of its sentence, but may not name one
    // that nothing would fill.
    expect(places(sentence)).toEqual(expect.arrayContaining(places(text)))
  }
})
