/*
 * Runs the title plugin in a real host against a scripted model endpoint, and checks the titles
 * that sessions announce, the scripted ones left over and the warnings logged.
 */
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { Plugin } from '@kestrove-ai/ravlin'
import { expect, test, vi } from 'vitest'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'
import * as plugin from './index.ts'

test('a conversation has its first words as a name until the model has named it, and for good what its user calls it', async () => {
  const { endpoint } = await scriptedHome()
  endpoint.answer(() => ({ text: ['Well'] }))
  const { root } = await startHost()
  const warnings: string[] = []
  root.logger.exporter({ export: ({ type, content }) => void (type === 'warn' && warnings.push(content.join(' '))) })
  await root.plugin(plugin as Plugin, {})
  const titles: string[] = []
  root.on('session/event', (_session, event) => {
    if (event.type === 'session/title') titles.push(event.data.title)
  })
  const say = async (sessionId: string, text: string, kind = 'user') => {
    const agent = root.agents.get(sessionId) ?? (await root.agents.create({ sessionId, meta: {} })).agent
    agent.followup(createUserMessage({ content: [{ type: 'text', text }], source: { kind } }))
    await agent.whenIdle()
    return agent.session
  }

  // Only "Tea" may come of the first entry, as a title ends at the line break. The second is bait
  // that has to stay in the queue.
  endpoint.titles.push('Tea\nmore', 'Never asked for')
  await say('a', 'Make tea\u202e please')
  // The prompt's own words come first, without the U+202E that would reverse the text after it.
  await vi.waitFor(() => expect(titles).toEqual(['Make tea please', 'Tea']))
  await say('a', 'And cake')
  await say('b', 'Done', 'job')
  root.sessionTitle.rename(root.sessions.get('b')!, 'Mine')
  await say('b', 'Hello')
  // Skips the two titles of "a". The bait is still there, so neither its second prompt nor
  // anything in "b" used up a model title.
  expect([titles.slice(2), endpoint.titles]).toEqual([['Done', 'Mine'], ['Never asked for']])

  endpoint.titles.length = 0
  await say('c', 'Hello')
  await vi.waitFor(() =>
    expect(warnings).toEqual([
      expect.stringMatching(/^session "c": automatic title generation failed: .* wants to be paid first\. Top up/),
    ]),
  )
})
