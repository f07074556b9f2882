import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine } from './desktop.ts'

const texts = (desktop: Desktop) =>
  desktop.run(({ page }) => page()?.runScript<string>('document.body.innerText') ?? '')

/** Types into the composer as a keyboard would. */
async function type(desktop: Desktop, text: string) {
  const focus = `{ const field = document.querySelector('[data-composer-card] textarea'); field?.focus(); !!field }`
  await vi.waitFor(async () =>
    expect(await desktop.run(({ page }, script) => page()?.runScript(script), focus)).toBe(true),
  )
  await desktop.run(async ({ page }, words) => {
    const { debugger: input } = page()!
    await input.attach()
    await input.send('Input.insertText', { text: words })
    for (const type of ['keyDown', 'keyUp']) {
      await input.send('Input.dispatchKeyEvent', {
        type,
        key: 'Enter',
        code: 'Enter',
        windowsVirtualKeyCode: 13,
        text: '\r',
      })
    }
    input.detach()
  }, text)
}

test('a typed message is answered, and the conversation is there again after a restart', async () => {
  const endpoint = await scriptedEndpoint({ text: ['The answer ', 'is **42**.'] })
  onTestFinished(() => endpoint.close())
  const { start, userData } = machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted' })

  const first = await start()
  await first.healthy()
  await type(first, 'What is the answer?')
  await vi.waitFor(async () => expect(await texts(first)).toContain('The answer is 42.'))

  // Closing the window only hides it, and a second start brings it back.
  await first.run(({ windows }) =>
    windows()
      .find((window) => window.page.url.startsWith('http:'))!
      .close(),
  )
  const visible = () => first.run(({ windows }) => windows().some((window) => window.visible))
  await vi.waitFor(async () => expect(await visible()).toBe(false))
  const again = await start()
  expect(await again.exited).toBe(0)
  expect(again.output()).toContain('is running already')
  await vi.waitFor(async () => expect(await visible()).toBe(true))

  // As if the application had been updated beneath it.
  const marker = path.join(userData, 'crash-evidence', 'active-run.json')
  const run = JSON.parse(readFileSync(marker, 'utf8'))
  writeFileSync(marker, JSON.stringify({ ...run, startedAt: '2020-01-01T00:00:00.000Z' }))
  const updated = await start()
  expect(await updated.exited).toBe(0)
  expect(updated.output()).toContain(`end it (process ${run.pid})`)

  expect(await first.stop('SIGINT')).toBe(130)
  expect(JSON.parse(readFileSync(path.join(userData, 'profile-selection', 'state.json'), 'utf8'))).toEqual({
    version: 1,
    active: 'desktop',
    lastKnownGood: 'desktop',
  })

  const second = await start()
  await second.healthy()
  await vi.waitFor(async () => expect(await texts(second)).toContain('What is the answer?'))
  await second.run(({ page }) =>
    page()!.runScript(
      `[...document.querySelectorAll('[role=treeitem]')].find((row) => row.innerText.includes('What is the answer?')).click()`,
    ),
  )
  await vi.waitFor(async () => expect(await texts(second)).toContain('The answer is 42.'))
  expect(await second.stop()).toBe(143)
})
