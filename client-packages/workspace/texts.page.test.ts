/*
 * Compares the placeholders of each language with the English ones and checks the spacing of
 * French punctuation.
 */
import { expect, test } from 'vitest'
import { en } from './texts/en.ts'
import { dictionaries } from './texts.ts'

/**
 * Sorted, because a translation may use the values in another order: "{b} of {a}" gives {a}, {b}.
 */
const places = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort()

test.each(Object.entries(dictionaries))('the texts of %s have a place for each value', (_language, texts) => {
  for (const [key, text] of Object.entries(texts)) {
    // The key stands on both sides only so that a failure names it.
    expect([key, places(text)]).toEqual([key, places(en[key as keyof typeof en])])
    // A brace that is left belongs to a broken placeholder, such as "{name".
    expect(text.replace(/\{\w+\}/g, '')).not.toMatch(/[{}]/)
  }
})

test('French punctuation stays with its word', () => {
  expect(Object.values(dictionaries.fr).filter((text) => /[^\u00a0][?;:»]|«[^\u00a0]/.test(text))).toEqual([])
})
