import { rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { type Desktop, machine } from './desktop.ts'

const ask = <Value>(desktop: Desktop, script: string) =>
  desktop.run(({ page }, source) => page()?.runScript<Value>(source), script) as Promise<Value | undefined>

test('what was written and not sent is there after a restart, also where its page has another address', async () => {
  const { start, hostHome } = machine()
  // The system chooses a port at each start, whoever else uses the usual one.
  writeFileSync(path.join(hostHome, 'settings.yaml'), 'kvr-desktop: { port: 0 }')
  const first = await start()
  await first.healthy()
  const hasField = () => ask(first, `document.activeElement?.matches('[data-composer-card] textarea')`)
  await vi.waitFor(async () => expect(await hasField()).toBe(true))
  await ask(first, `document.execCommand('insertText', false, 'Half a thought')`)
  // The host has its copy a moment later.
  const kept = (text: string) =>
    vi.waitFor(async () => {
      const index = await ask<string>(first, `fetch('/').then((answer) => answer.text())`)
      expect(index).toContain(text)
    })
  await kept('Half a thought')
  const openConversation = `localStorage.getItem('kvr.sessions.current')`
  const shown = await ask(first, openConversation)
  expect(shown).toContain('sessionId')
  const port = await ask(first, 'location.port')
  // Plugins store under names of their own.
  const change = `localStorage.setItem('shop:colour', 'last'); dispatchEvent(new CustomEvent('kvr-stored', { detail: 'shop:colour' }))`
  await ask(first, change)
  await kept('shop:colour')
  await first.stop()

  const second = await start()
  await second.healthy()
  const draft = () => ask(second, `document.querySelector('[data-composer-card] textarea')?.value`)
  await vi.waitFor(async () => expect(await draft()).toBe('Half a thought'))
  expect(await ask(second, openConversation)).toBe(shown)
  expect(await ask(second, `localStorage.getItem('shop:colour')`)).toBe('last')
  expect(await ask(second, 'location.port')).not.toBe(port)
})

test('a message that was sent right before the application was killed is not written there again', async () => {
  const { start, userData } = machine()
  const first = await start()
  await first.healthy()
  const field = `document.querySelector('[data-composer-card] textarea')`
  await vi.waitFor(async () => expect(await ask(first, `document.activeElement === ${field}`)).toBe(true))
  await ask(first, `document.execCommand('insertText', false, 'Pay them')`)
  await vi.waitFor(async () =>
    expect(await ask(first, `fetch('/').then((answer) => answer.text())`)).toContain('Pay them'),
  )
  const isSent = first.run(
    ({ ctx }) =>
      new Promise<void>((resolve) => ctx.on('session/event', (_, { type }) => type === 'user/message' && resolve())),
  )
  await ask(first, `${field}.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))`)
  await isSent
  await first.stop('SIGKILL')
  // No plugin is to blame for that.
  rmSync(path.join(userData, 'startup-recovery'), { recursive: true })

  const second = await start()
  await second.healthy()
  const shown = () => ask(second, `document.querySelector('.kvr-turn')?.innerText`)
  await vi.waitFor(async () => expect(await shown()).toContain('Pay them'))
  await vi.waitFor(async () => expect(await ask(second, `${field}.value`)).toBe(''))
})
