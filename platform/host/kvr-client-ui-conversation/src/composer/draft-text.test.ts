/*
 * Checks how references survive as marked stretches of plain text: made into signs, counted, found
 * again in sent words, and removed whole when an edit breaks them.
 */
import type { InputReference, InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { expect, test } from 'vitest'
import {
  countedPlace,
  fieldPlace,
  piecesOf,
  sentPieces,
  signOf,
  withoutBrokenReferences,
  wordsOf,
} from './draft-text.ts'

const reference = (label: string, ref = label): InputReference => ({
  source: 's',
  ref,
  label,
  clipboardText: `@${ref}`,
})

test('references count as one character for others, and are words when the text is read', () => {
  const plan = signOf(reference('plan.md'), {})
  // The label is taken by a reference with another `ref`, so this sign gets a second joiner.
  const other = signOf(reference('plan.md', 'old/plan.md'), { [plan]: reference('plan.md') })
  expect(other).not.toBe(plan)
  const references = { [plan]: reference('plan.md'), [other]: reference('plan.md', 'old/plan.md') }
  const text = `See ${plan} and ${other}.`
  const pieces = piecesOf(text, references)
  expect(wordsOf(pieces, ({ clipboardText }) => clipboardText)).toBe('See @plan.md and @old/plan.md.')
  // The end of the first sign counts 5, four characters of "See " and one for the reference; the
  // whole is 4 + 1 + 5 + 1 + 1 = 12.
  for (const [place, counted] of [
    [2, 2],
    [text.indexOf(' and'), 5],
    [text.length, 12],
  ] as const) {
    expect(countedPlace(pieces, place)).toBe(counted)
    expect(fieldPlace(pieces, counted)).toBe(place)
  }
})

test('a text that was sent has its references again, none within another', () => {
  const source = (name: string, words: string): InputSource => ({
    name,
    trigger: '@',
    candidates: () => [],
    codec: {
      clipboardText: String,
      serialize: String,
      find: (text) => [{ start: text.indexOf(words), words, ref: name, label: name }],
    },
  })
  // The folder covers 4 to 12, so the file found at 7 is passed over, although its source comes
  // first.
  const pieces = sentPieces('See [a @b c], then', [source('file', '@b'), source('folder', '[a @b c]')])
  expect(pieces.map(({ text, reference }) => reference?.label ?? text)).toEqual(['See ', 'folder', ', then'])
})

test('a reference of which a part was changed goes as a whole, and no other text with it', () => {
  const plan = signOf(reference('my plan.md'), {})
  const references = { [plan]: reference('my plan.md') }
  const text = `Read ${plan} now`
  const edit = (after: string) => withoutBrokenReferences(piecesOf(text, references), after, references)
  // The closing mark is gone with half the label, so what is left of the sign, "my " included,
  // goes too.
  expect(edit(text.replace('plan.md\u2069 ', ''))).toBe('Read now')
  // What was typed in place of "my" stays when the sign around it goes.
  expect(edit(text.replace('my', 'x'))).toBe('Read x now')
  expect(edit(`${text}!`)).toBe(`${text}!`)
  // Marks that came with other text are kept: they are paired, and no room for an icon follows.
  expect(edit(`\u2068quoted\u2069 ${text}`)).toBe(`\u2068quoted\u2069 ${text}`)
})
