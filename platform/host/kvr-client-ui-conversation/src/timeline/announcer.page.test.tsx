import { expect, test } from 'vitest'
import type { Chat } from '../chat.ts'
import { draw, soon } from '../test-page.tsx'
import { Announcer } from './announcer.tsx'

const chat = (end?: object) => ({ order: ['t'], turns: { t: { id: 't', end } }, requests: [] }) as unknown as Chat

test('an answer is read out as it is seen: one item, and one cell, after the other', async () => {
  const content = { current: document.createElement('div') }
  document.body.append(content.current)
  content.current.innerHTML = `<div class="kvr-turn" data-last><div><div class="kvr-markdown">
    <ul><li>tea</li><li>milk</li></ul><table><tr><td>one</td><td>two</td></tr></table></div></div></div>`
  const { place, again } = draw(<Announcer chat={chat()} content={content} />)
  again(<Announcer chat={chat({})} content={content} />)
  await soon(() => expect(place.textContent?.split(/\s+/)).toEqual(['tea', 'milk', 'one', 'two']))
  content.current.remove()
})
