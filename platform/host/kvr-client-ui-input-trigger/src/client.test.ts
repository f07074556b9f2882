/*
 * Checks which file mentions the reference source finds in a text, and that each one's position
 * and words match that text exactly.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import { expect, test } from 'vitest'
import { apply, type InputTriggers } from './client.tsx'

test.each([
  ['See @/d/a.pdf, and @"/d/b c.txt"', ['a.pdf', 'b c.txt']],
  ['@.velquarin/attachments/1/notes.md\n@C:\\docs\\计划.docx。', ['notes.md', '计划.docx']],
  ['@ann wrote to a@/b.c about @types/node and "@"', []],
])('%s speaks of the files %s', (text, labels) => {
  // Catches what apply provides, so the real sources can be read without a page.
  const services: Record<string, unknown> = {}
  apply({ provide: (name: string, service: unknown) => (services[name] = service) } as unknown as PageContext)
  const { sources } = services.inputTriggers as InputTriggers
  const found = sources.getSnapshot().flatMap(({ codec }) => codec?.find?.(text) ?? [])
  expect(found.map(({ label }) => label)).toEqual(labels)
  // Guards the offsets: `words` must stand at `start`, quotes included.
  for (const { start, words } of found) expect(text.startsWith(words, start)).toBe(true)
})
