import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { type Desktop, machine } from './desktop.ts'

const script = <T>(desktop: Desktop, source: string) =>
  desktop.run(({ page }, text) => page()?.runScript<T>(text), source) as Promise<T | undefined>

const CONTROL = 2
const SHIFT = 8

const press = (desktop: Desktop, code: string, modifiers = 0) =>
  desktop.run(
    async ({ page }, key, held) => {
      const { debugger: input } = page()!
      await input.attach()
      const windowsVirtualKeyCode = key === 'Enter' ? 13 : key.charCodeAt(3)
      const text = key === 'Enter' ? '\r' : undefined
      for (const type of ['keyDown', 'keyUp'])
        await input.send('Input.dispatchKeyEvent', {
          type,
          code: key,
          key: text ? key : key.slice(3).toLowerCase(),
          windowsVirtualKeyCode,
          modifiers: held,
          ...(type === 'keyDown' && { text }),
        })
      input.detach()
    },
    code,
    modifiers,
  )

/** The rows of the sidebar as they are read, from the top. Only where there is a mouse do they show their time. */
const names = (desktop: Desktop) =>
  script<string[]>(
    desktop,
    `[...document.querySelectorAll('[role=treeitem]')].map((row) => row.innerText.replace(/\\s+/g, ' ').replace(/ now$/, '').trim())`,
  )

/** Presses the button as soon as it is there. */
const click = (desktop: Desktop, label: string) =>
  vi.waitFor(async () => {
    const button = `[...document.querySelectorAll('button')].find((one) => one.innerText === '${label}')`
    expect(await script(desktop, `{ const button = ${button}; button?.click(); !!button }`)).toBe(true)
  })

async function say(desktop: Desktop, text: string) {
  await vi.waitFor(async () =>
    expect(await script(desktop, `document.activeElement?.matches('[data-composer-card] textarea')`)).toBe(true),
  )
  await script(desktop, `document.execCommand('insertText', false, ${JSON.stringify(text)})`)
  await press(desktop, 'Enter')
}

test('conversations are begun, left and archived by keys, and the list is as it was after a restart', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => endpoint.close())
  endpoint.answer(() => ({ text: ['Well'] }))
  const { start } = machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted' })
  const first = await start()
  await first.healthy()
  await vi.waitFor(async () => {
    await script(first, `document.querySelector('[data-sidebar-collapsed] .kvr-sidebar-head button')?.click()`)
    expect(await names(first)).toEqual(['Default workspace', 'New Session'])
  })

  await say(first, 'Tea')
  await vi.waitFor(async () => expect(await names(first)).toEqual(['Default workspace', 'Tea']))
  await press(first, 'KeyN', CONTROL)
  await vi.waitFor(async () => expect(await names(first)).toEqual(['Default workspace', 'New Session', 'Tea']))
  endpoint.answer(() => ({ text: ['Well'], hang: true }))
  await say(first, 'Coffee')
  const working = ['Default workspace', 'Running Coffee', 'Tea']
  await vi.waitFor(async () => expect(await names(first)).toEqual(working))

  // It is still at work, so the user is asked.
  await press(first, 'KeyA', CONTROL | SHIFT)
  await click(first, 'Stop and archive')
  // Whoever puts a conversation away goes on in a new one.
  await vi.waitFor(async () => expect(await names(first)).toEqual(['Default workspace', 'New Session', 'Tea']))
  await click(first, 'undo')
  const rows = ['Default workspace', 'New Session', 'Coffee', 'Tea']
  await vi.waitFor(async () => expect(await names(first)).toEqual(rows))

  // What the host calls its own workspace is an id, which the sidebar puts into the user's language.
  await first.run(({ ctx }) => ctx.workspaceRegistry.rename(ctx.workspaceRegistry.list()[0]!.id, 'default-workspace'))
  await first.stop()
  const second = await start()
  await second.healthy()
  await vi.waitFor(async () => expect(await names(second)).toEqual(rows))
})
