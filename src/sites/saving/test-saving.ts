/*
 * Builds what the tests of saving work with: a scripted host with one agent, and on top of it a
 * cloned site with the services that save and merge it. The site is cloned first, because the
 * agent is created in its folder and the prompter in turn needs that host. Tests put replies into
 * `script`, start work, and then poll until it has left its running phases.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { vi } from 'vitest'
import { scriptedHome, startHost } from '../../../platform/host/kvr-agent/src/scripted-host.ts'
import type { Reply } from '../../../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { gitIn } from '../git/test-git.ts'
import { testCloning } from '../projects/test-copies.ts'
import { createSiteSaveMessageGenerator } from './commit-message.ts'
import { SiteIntegrationService } from './merges.ts'
import { createSessionPrompter } from './prompter.ts'
import { SiteSaveService } from './saves.ts'
import { createSiteSaveSessionRunner } from './session-fence.ts'

/** A host with a conversation in this folder. What its agent and its model do stands in a script. */
export async function testSession(folder?: string) {
  const { home, endpoint } = await scriptedHome()
  const { root: host } = await startHost()
  const cwd = folder ?? home
  const { agent } = await host.agents.create({ meta: { cwd } })
  return { host, endpoint, agent, cwd }
}

export const bash = (command: string): Reply => ({ calls: [{ name: 'bash', input: { command } }] })

/** A copy of a site that is reached over https, with all that saves it. Its model calls every change "改动". */
export async function testSaving() {
  const saving: { prompter?: ReturnType<typeof createSessionPrompter> } = {}
  // Cloning wants this callback before a prompter can exist. It therefore looks into `saving` at
  // each call, and answers false until the prompter has been put there.
  const cloning = await testCloning((root) => saving.prompter?.isSiteSavePending(root) ?? false)
  await cloning.join()
  const { root } = await cloning.clone()
  const { host, endpoint, agent } = await testSession(root)
  const prompter = createSessionPrompter(host, { attempts: 1 })
  saving.prompter = prompter
  const script = { agent: [] as Reply[], message: { text: ['改动'] } as Reply }
  // A request that offers tools takes the next reply from the agent's script, or a plain "好。" once
  // that is used up. One without tools gets the commit message.
  endpoint.answer(({ tools }) => (tools?.length ? (script.agent.shift() ?? { text: ['好。'] }) : script.message))

  const { service } = cloning
  const integration = new SiteIntegrationService(service, prompter)
  const generator = createSiteSaveMessageGenerator(host)
  /** As the next start of the application has it. */
  const restart = () =>
    new SiteSaveService(service, generator, undefined, createSiteSaveSessionRunner(host), integration)
  const saves = restart()
  const ended = () =>
    vi.waitFor(async () => {
      // A rejection makes `waitFor` try again, so a save that is not known yet is waited for just
      // like a running one.
      const task = await saves.inspect(root)
      return task && task.state !== 'running' ? task : Promise.reject(new Error(`still ${task?.phase}`))
    })
  const save = async () => {
    // `start` has put the new task in place of the last one before it resolves, so `ended` cannot
    // answer with an earlier save.
    await saves.start(root, agent.id)
    return await ended()
  }
  const merged = () =>
    vi.waitFor(() => {
      const task = integration.status(root)
      if (!task || ['running', 'cancelling', 'verifying', 'resuming'].includes(task.phase)) {
        throw new Error(`still ${task?.phase}: ${task?.message}`)
      }
      return task
    })
  const read = (name: string) => readFileSync(path.join(root, name), 'utf8')
  return {
    ...cloning,
    host,
    endpoint,
    agent,
    prompter,
    script,
    integration,
    saves,
    restart,
    ended,
    save,
    merged,
    root,
    read,
    git: gitIn(root),
  }
}
