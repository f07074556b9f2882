/*
 * Drives the settings of a running desktop, either by pressing what the page shows or by asking
 * its routes from within the page through `ask`. The tests then look at what follows elsewhere:
 * the profile files and the stored choice after a restart, the permissions that the browser
 * reports, and the prompt that a scripted language model receives.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { writeFiles } from '../src/common/test-folder.ts'
import { type Desktop, machine } from './desktop.ts'

/** The window's own page asks; the answer's status and content. */
const ask = (desktop: Desktop, method: string, path: string, body?: unknown) => {
  // Without a body JSON.stringify returns undefined, and the outer JSON.stringify then drops the
  // field, so a GET is sent without one.
  const options = { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  // Path and options enter the script as JSON, which is also valid JavaScript, so quotes and line
  // breaks in them cannot break it.
  const script = `fetch(${JSON.stringify(path)}, ${JSON.stringify(options)}).then(async (answer) => [answer.status, await answer.json()])`
  return desktop.run(({ page }, script) => page()!.runScript<[number, any]>(script) as Promise<[number, any]>, script)
}

test('a profile is created, deleted and chosen in the settings, and the choice starts by itself', async () => {
  const { start, userData, hostHome } = machine()
  const desktop = await start()
  await desktop.healthy()
  /** Waits until the script could do its work. */
  const inPage = (script: string) =>
    vi.waitFor(async () =>
      expect(await desktop.run(({ page }, script) => page()!.runScript(script), `{ ${script} }`), script).toBe(true),
    )
  // A button matches by its aria-label or by the first line of its text, and disabled ones are
  // passed over. The script returns whether it found one, so `inPage` repeats it until the button
  // exists and can be pressed.
  const press = (text: string) =>
    inPage(`const button = [...document.querySelectorAll('button:not(:disabled, [aria-disabled])')]
      .find(({ ariaLabel, innerText }) => [ariaLabel, innerText.split('\\n')[0]].includes(${JSON.stringify(text)}))
      button?.click(); !!button`)
  // insertText goes through the browser's editing and fires input events as typing does, whereas
  // setting the value from a script would fire none.
  const create = async (name: string) => {
    await inPage(`const field = document.querySelector('input[maxlength="128"]:not(:read-only)')
      field?.focus(); !!field && document.execCommand('insertText', false, ${JSON.stringify(name)})`)
    await press('Create Profile')
  }

  await press('Settings')
  await press('Desktop')
  await create('spare')
  // The first press only opens the question; the next one confirms it.
  await press('Delete')
  await press('Delete Profile')
  await create('工作')
  await press('工作')
  await desktop.says('started anew')
  await desktop.ended
  expect(existsSync(path.join(hostHome, 'profiles', 'spare'))).toBe(false)
  const state = JSON.parse(readFileSync(path.join(userData, 'profile-selection', 'state.json'), 'utf8'))
  // The chosen profile is active, but the last known good one is still that which had started well
  // before.
  expect(state).toEqual({ version: 1, active: '工作', lastKnownGood: 'desktop' })
})

test('the page may record sound and no picture, and the settings show what the system says of it', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  const [status, { permissions }] = await ask(desktop, 'GET', '/api/desktop/system-permissions')
  expect([status, permissions.map(({ id }: { id: string }) => id)]).toEqual([
    200,
    ['microphone', 'accessibility', 'screen-recording', 'notifications'],
  ])
  // Asks the browser itself, since the route above tells only what the system says.
  const states = `Promise.all(['microphone', 'camera'].map(async (name) => (await navigator.permissions.query({ name })).state))`
  expect(await desktop.run(({ page }, script) => page()!.runScript(script), states)).toEqual(['granted', 'denied'])
})

test('the memory that the user writes is known to every agent from its next request on', async () => {
  // One answer for each of the three calls of `told` below.
  const endpoint = await scriptedEndpoint({ text: ['1'] }, { text: ['2'] }, { text: ['3'] })
  onTestFinished(() => endpoint.close())
  const { start, hostHome } = machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted' })
  writeFiles(hostHome, { 'settings.yaml': 'kvr-desktop-global-memory: { content: Tea }' })
  const desktop = await start()
  await desktop.healthy()
  // Resolves to undefined, so that the agent itself is not the result of the run.
  await desktop.run(({ ctx }) => ctx.agents.create({ sessionId: 'talk', meta: {} }).then(() => undefined))
  const told = async () => {
    await desktop.run(
      async ({ ctx }, message) => {
        const agent = ctx.agents.get('talk')!
        agent.followup(message)
        await agent.whenIdle()
      },
      createUserMessage({ content: [{ type: 'text', text: 'Go' }], source: { kind: 'user' } }),
    )
    // The latest request is the one that this message caused, as the agent was idle again before
    // `run` returned.
    const prompt: string = endpoint.requests.at(-1)!.body.messages[0].content
    // The s flag lets the dot match line breaks, without which the two lines of `Coffee,\nblack`
    // would not be found. A prompt without the block gives undefined.
    return /<global_memory>\n(.*)\n<\/global_memory>/s.exec(prompt)?.[1]
  }
  const memory = '/api/desktop/global-memory'
  expect([await told(), await ask(desktop, 'GET', memory)]).toEqual(['Tea', [200, { content: 'Tea' }]])
  expect(await ask(desktop, 'PUT', memory, { content: 'Coffee,\nblack' })).toEqual([200, { accepted: true }])
  // The same agent goes on, so the new text has reached a conversation that had begun with the old
  // one.
  expect(await told()).toBe('Coffee,\nblack')
  await ask(desktop, 'PUT', memory, { content: '' })
  expect(await told()).toBeUndefined()
})
