import { expect, test } from 'vitest'
import { sitesTexts } from './texts.ts'

const places = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(String).sort()
const shape = (texts: Record<string, string>) =>
  Object.fromEntries(Object.entries(texts).map(([key, text]) => [key, places(text)]))

test.each(Object.entries(sitesTexts))('nothing of what sites say is missing in %s', (_language, texts) => {
  expect(shape(texts)).toEqual(shape(sitesTexts.en))
})
