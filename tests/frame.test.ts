import { expect, test, vi } from 'vitest'
import { type Desktop, machine } from './desktop.ts'

const script = <T>(desktop: Desktop, source: string) =>
  desktop.run(({ page }, text) => page()?.runScript<T>(text), source)

/** Unfolds the sidebar, which a small window keeps folded, and answers its width. */
async function sidebarWidth(desktop: Desktop): Promise<string> {
  await vi.waitFor(async () => {
    await script(desktop, `document.querySelector('[data-sidebar-collapsed] .kvr-sidebar-head button')?.click()`)
    expect(
      await script(desktop, `!!document.querySelector('.kvr-frame:not([data-animating], [data-sidebar-collapsed])')`),
    ).toBe(true)
  })
  return (await script<string>(desktop, `getComputedStyle(document.querySelector('.kvr-frame-sidebar')).width`))!
}

test('a column is as wide as it was dragged, and after a restart as wide as at first', async () => {
  const { start } = machine()
  const first = await start()
  await first.healthy()
  expect(await sidebarWidth(first)).toBe('280px')
  await first.run(async ({ page }) => {
    const { debugger: input } = page()!
    await input.attach()
    const mouse = (type: string, x: number) =>
      input.send('Input.dispatchMouseEvent', { type, x, y: 300, button: 'left', buttons: 1, clickCount: 1 })
    await mouse('mousePressed', 280)
    await mouse('mouseMoved', 330)
    await mouse('mouseReleased', 345)
    input.detach()
  })
  expect(await sidebarWidth(first)).toBe('345px')
  await first.stop()

  const second = await start()
  await second.healthy()
  expect(await sidebarWidth(second)).toBe('280px')
})
