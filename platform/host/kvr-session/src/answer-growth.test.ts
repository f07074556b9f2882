import { grownPart } from '@kestrove-ai/kvr-api-remotes'
import { expect, test } from 'vitest'
import { AnswerGrowth } from './answer-growth.ts'
import type { AssistantPart } from './contract.ts'

test('what an answer gained adds up to the answer, and nothing is told twice', () => {
  const call = { type: 'tool-call', id: 'c', name: 'read' } as const
  const looks: AssistantPart[][] = [
    [{ type: 'text', text: 'So I th' }],
    // What was taken for words turns out to be thoughts.
    [{ type: 'reasoning', text: 'So I think' }],
    [
      { type: 'reasoning', text: 'So I think.' },
      { type: 'text', text: 'Yes 👍' },
      { ...call, input: '{"path"' },
    ],
    [
      { type: 'reasoning', text: 'So I think.' },
      { type: 'text', text: 'Yes 👍' },
      { ...call, input: '{"path":"a"}' },
    ],
  ]
  const growth = new AnswerGrowth()
  const answer = { role: 'assistant', provider: 'p', model: 'm' } as const
  const heard: AssistantPart[] = []
  let length = 0
  for (const content of looks) {
    const gained = growth.take({ ...answer, id: 'one', content })
    for (const { index, part } of gained) {
      heard[index] = grownPart(heard[index], part)
      length += String(part.type === 'tool-call' ? part.input : part.text).length
    }
    expect(heard).toEqual(content)
    expect(growth.take({ ...answer, id: 'one', content })).toEqual([])
  }
  expect(length).toBe('So I think.Yes 👍{"path":"a"}'.length)
  expect(growth.take({ ...answer, id: 'two', content: looks[0]! })).toEqual([{ index: 0, part: looks[0]![0] }])
})
