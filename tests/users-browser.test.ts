/*
 * Plays one conversation with both of its partners scripted: an endpoint that answers as the
 * model, and a command that answers as the browser tool. The model's tool calls must turn into the
 * right command lines, and the tool's results must come back in the next request to the model.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { testTabwright } from '../src/browser/tabwright/test-tabwright.ts'
import { machine } from './desktop.ts'

test('an agent works in the browser that its user has open, until the conversation is closed', async () => {
  const tool = testTabwright({
    status: { browsers: [{ browser_name: 'Google Chrome' }] },
    'session start': { session_id: 's1' },
    navigate: { url: 'https://example.com/', title: 'Example' },
    'cooperate sync': { context_id: 'c1', observation_id: 'o1', observation: { text: '@e1 link "More"' } },
  })
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => void endpoint.close())
  const calls = [
    { name: 'browser_open', input: { url: 'https://example.com/' } },
    { name: 'browser_snapshot', input: { session_id: 's1' } },
    { name: 'browser_click', input: { session_id: 's1', ref: '@e1' } },
  ]
  const answers: unknown[] = []
  endpoint.answer(({ messages }) => {
    // The last message of each request is the result of the call before: answers[1] belongs to
    // browser_open, answers[2] to browser_snapshot.
    answers.push(messages.at(-1)?.content)
    const call = calls.shift()
    return call ? { calls: [call] } : { text: ['Done'] }
  })
  const desktop = await machine({ ...endpoint.environment, TABWRIGHT_COMMAND: tool.command }).start()
  await desktop.healthy()
  const id = await desktop.run(async ({ ctx }) => {
    const { agent } = await ctx.agents.create({ meta: { cwd: ctx.workspaceRegistry.list()[0]!.path } })
    agent.followup({
      id: 'm',
      role: 'user',
      content: [{ type: 'text', text: 'Look at example.com' }],
      source: { kind: 'user' },
    } as never)
    return agent.id
  })
  // The model never names c1, so the program must have kept it from the snapshot.
  await vi.waitFor(() => expect(tool.calls().at(-1)).toBe('click --session s1 --context c1 @e1'))
  expect(answers[1]).toContain('"provider":"tabwright"')
  expect(answers[2]).toContain('{"ref":"@e1","role":"link","name":"More"}')
  await desktop.run(async ({ ctx }, id) => ctx.sessions.close(id), id)
  await vi.waitFor(() => expect(tool.calls().at(-1)).toBe('session stop s1'))
})
