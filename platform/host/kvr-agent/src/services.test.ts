/*
 * Plays one long conversation against seven simulated services behind a single server, which picks
 * the service by the model named in the request. What a model says follows from the last message
 * alone, so the expected answers stay the same whichever service puts them into its own form. Each
 * round leaves tool results, a picture and two stopped turns in the history that the next service
 * has to read. `root` and `agent` are replaced at every restart, and the helpers read these
 * variables anew on each call.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Agent } from '@kestrove-ai/kvr-agent'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import type { ContentPart } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import type { Speech } from '../../kvr-llm/src/chat/honest-services.ts'
import {
  careless,
  crowded,
  filtered,
  pedantic,
  signing,
  sullen,
  thoughtful,
} from '../../kvr-llm/src/chat/honest-services.ts'
import { playedServer } from '../../kvr-llm/src/chat/played-server.ts'
import { said, startHost } from './scripted-host.ts'

/** What every model says, whichever way its service has to say it. */
function speechFor({ messages }: any): Speech {
  const last = messages.at(-1)
  // Of a list of parts only the last one counts, so the text "Look" has to come after the picture.
  const words = typeof last.content === 'string' ? last.content : last.content.at(-1).text
  // The result of the second read comes last: b.txt holds "b!", which makes the answer "It says
  // b!".
  if (last.role === 'tool') return { text: `It says ${words}` }
  if (words.endsWith('Compare')) {
    return {
      calls: [
        { name: 'read', input: { path: 'a.txt' } },
        { name: 'read', input: { path: 'b.txt' } },
      ],
    }
  }
  // The command runs long enough for the stop to reach it before it ends by itself.
  if (words.endsWith('Wait')) return { calls: [{ name: 'bash', input: { command: 'sleep 60', description: 'Wait' } }] }
  if (words.endsWith('Tell')) return { text: 'Once upon', isEndless: true }
  return { text: 'Yes.' }
}

posixTest(
  'one conversation goes through all kinds of services: tools, a picture, Stop, a restart, another model',
  async () => {
    const home = mkdtempSync(path.join(tmpdir(), 'agent-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(home, { recursive: true })
    })
    vi.stubEnv('KVR_HOME', path.join(home, 'kvr'))
    for (const name of ['a', 'b']) writeFileSync(path.join(home, `${name}.txt`), `${name}!`)
    const services = {
      pedantic: pedantic(),
      thoughtful: thoughtful(),
      signing: signing(),
      careless: careless(),
      sullen: sullen(),
      crowded: crowded(),
      // Every comparison has ended so.
      filtered: filtered('It says'),
    }
    const names = Object.keys(services) as (keyof typeof services)[]
    const server = await playedServer(({ body }) => {
      const service = services[body.model as keyof typeof services]
      const speech = speechFor(body)
      // An objection to the request takes the place of the answer. An endless speech leaves the
      // response open, so that turn lasts until it is cancelled.
      return service.objection(body) ?? { body: service.answer(speech), isOpen: speech.isEndless }
    })
    onTestFinished(server.close)
    const start = async () => {
      const { root } = await startHost()
      // The server's address is known only now, so the running plugin gets it by an update. All
      // seven models belong to the one provider "own".
      const llm = [...root.registry].find(({ name }) => name === 'llm')!.fibers[0]!
      const models = names.map((id) => ({ id }))
      await llm.update({ providers: [{ id: 'own', name: 'Own', baseUrl: server.baseUrl, models }] })
      return root
    }

    let root = await start()
    let { agent }: { agent: Agent } = await root.agents.create({ meta: { cwd: home } })
    const asked = async (...content: ContentPart[]) => {
      agent.followup(createUserMessage({ content, source: { kind: 'user' } }))
      await agent.whenIdle()
      const last = agent.session.events.findLast((event) => event.type === 'assistant/message')!
      // Several text parts would be joined with commas, so the exact comparisons below also expect
      // the text in one piece.
      return last.data.message.content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join()
    }
    const say = (text: string) => asked({ type: 'text', text })
    const stopOnce = async (text: string, when: () => boolean) => {
      agent.followup(said(text))
      // Cancelling before the condition holds could stop the turn too early, with no call or text
      // in it yet.
      await vi.waitFor(() => expect(when()).toBe(true))
      agent.cancel({ kind: 'user' })
      await agent.whenIdle()
    }
    const restart = async (host: Context) => {
      // The old host has to be gone before the next one starts on the same home. The conversation
      // is then found again by the old agent's id.
      await host.fiber.dispose()
      root = await start()
      agent = await root.agents.open(agent.id)
    }
    const picture = Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
      'base64',
    )
    const attachment = await root.attachments.saveImage({ data: picture })

    // Twice, so that each service reads what all others have made of the conversation.
    for (const model of [...names, ...names]) {
      agent.model.choose({ provider: 'own', model })
      expect(await say('Compare'), model).toBe('It says b!')
      expect(await asked({ type: 'image', attachment }, { type: 'text', text: 'Look' }), model).toBe('Yes.')
      // The call is in the log and no result follows it yet, so the stop falls into the running
      // command.
      await stopOnce('Wait', () => agent.session.events.at(-1)?.type === 'assistant/message')
      await restart(root)
      expect(await say('Go on'), model).toBe('Yes.')
      await stopOnce('Tell', () => JSON.stringify(agent.partial?.content ?? '').includes('upon'))
      agent.resume()
      await agent.whenIdle()
      expect(await say('Good'), model).toBe('Yes.')
    }
    const ends = agent.session.events.flatMap((event) => (event.type === 'turn/end' ? [event.data.reason.kind] : []))
    // Comparing sets ignores how often each kind occurs, but a turn that ended in any third way
    // would fail the test.
    expect(new Set(ends)).toEqual(new Set(['completed', 'aborted']))
  },
)
