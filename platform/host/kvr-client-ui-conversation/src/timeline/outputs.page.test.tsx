import type { ToolCard } from '@kestrove-ai/kvr-session'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { ToolNode } from '../chat.ts'
import { draw } from '../test-page.tsx'
import { Outputs } from './outputs.tsx'

const call = (id: string, kind: ToolCard['kind'], paths: string[], failed = false): ToolNode => ({
  kind: 'tool-call',
  id,
  name: 'write',
  input: {},
  card: { title: 'Write file', kind, locations: paths.map((path) => ({ path })) },
  result: { callId: id, name: 'write', content: [], failed },
})

test('an answer ends with the files that it made, each once, and many of them are folded', async () => {
  const opened: string[] = []
  const many = Array.from({ length: 20 }, (_, index) => `part-${index}.txt`)
  const nodes = [
    call('1', 'read', ['seen.pdf']),
    call('2', 'edit', ['never.pdf'], true),
    call('3', 'edit', ['/home/ada/report.pdf', 'C:\\work\\plan.docx']),
    call('4', 'edit', ['/home/ada/report.pdf', ...many]),
  ]
  const { place } = draw(<Outputs nodes={nodes} open={(path) => opened.push(path)} />)
  const names = () => [...place.querySelectorAll('button')].map(({ textContent }) => textContent)
  expect(names()).toHaveLength(7)
  expect(names().slice(0, 3)).toEqual(['report.pdf', 'plan.docx', 'part-0.txt'])
  await userEvent.click(place.querySelector('button')!)
  expect(opened).toEqual(['/home/ada/report.pdf'])
  await userEvent.click(place.querySelector('li:last-child button')!)
  expect(names()).toHaveLength(22)
})
