/*
 * Checks how a text is found and filled, how French spaces are set, and how a language is chosen
 * from a list of tags.
 */
import { expect, test } from 'vitest'
import { chooseLanguage } from './languages.ts'
import { createLocale } from './locale.ts'

test('a text comes from the language, else from English, else from the common texts', () => {
  const locale = createLocale('zh')
  const release = locale.register('common', { en: { close: 'Close' }, zh: { close: '关闭' } })
  locale.register('tasks', { en: { add: 'Add {name}', count: '{n} of {all}' }, zh: { add: '添加 {name}' } })
  const t = locale.bind('tasks')
  // In a replacement string `$&` would stand for the match, so the value has to be put in by a
  // function.
  expect(t('add', { name: '$&' })).toBe('添加 $&')
  expect(t('count', { n: 0 })).toBe('0 of {all}')
  expect(t('close')).toBe('关闭')
  locale.show('en')
  expect(t('close')).toBe('Close')
  release()
  expect(t('close')).toBe('close')
})

test('no French line ends between a word and its mark', () => {
  const locale = createLocale('fr')
  locale.register('tasks', { fr: { remove: 'Retirer « {name} » de la liste ?' } })
  // Spaces are set before the values are filled in, so those in 'a : b' stay plain.
  expect(locale.bind('tasks')('remove', { name: 'a : b' })).toBe('Retirer «\u00a0a : b\u00a0» de la liste\u00a0?')
})

// Whole primary parts are compared: 'zhx' is not 'zh'.
test.each([
  [['zh-Hans-CN', 'en'], 'zh'],
  [['it', 'pt_BR'], 'pt'],
  [['zhx', 'EN-us'], 'en'],
  [[], 'en'],
])('%j speaks %s', (wanted, language) => {
  expect(chooseLanguage(wanted)).toBe(language)
})
