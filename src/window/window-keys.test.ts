import { createWindow } from 'desktop-webview'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startWebview } from './test-webview.ts'
import { handleWindowKeys } from './window-keys.ts'

startWebview()

test('keys of the window zoom within bounds and open the tools; others are for the page', async () => {
  const window = createWindow()
  const { page } = window
  const toggle = vi.spyOn(page, 'toggleDeveloperTools').mockImplementation(() => undefined)
  const releases = handleWindowKeys(page, 'linux')
  await page.load('data:text/html,')
  window.show()
  await page.runScript(`pressed = ''; addEventListener('keydown', ({ key }) => { pressed += key })`)
  await page.debugger.attach()
  const press = async (key: string, modifiers = 0) => {
    for (const type of ['rawKeyDown', 'keyUp'])
      await page.debugger.send('Input.dispatchKeyEvent', { type, key, modifiers })
  }
  const [alt, control, shift] = [1, 2, 8]
  // A key that comes while the browser still zooms is the browser's.
  const zoomTo = async (expected: number, key: string) =>
    await vi.waitFor(async () => {
      if (page.zoomLevel !== expected) await press(key, control)
      expect(page.zoomLevel).toBe(expected)
    }, 10_000)

  await zoomTo(4, '=')
  await press('=', control)
  await zoomTo(3, '-')
  await zoomTo(0, '0')
  await vi.waitFor(async () => {
    await press('F12')
    expect(toggle).toHaveBeenCalled()
  }, 10_000)
  toggle.mockClear()
  await press('I', control | shift)
  await press('+', control | alt)
  await press('F12', shift)
  await vi.waitFor(async () => expect(await page.runScript('pressed')).toBe('+F12'))
  expect(toggle).toHaveBeenCalledOnce()

  for (const release of releases) release()
  for (const release of handleWindowKeys(page, 'darwin')) onTestFinished(release)
  await vi.waitFor(async () => {
    await press('F12')
    expect(await page.runScript('pressed')).toContain('F12F12')
  }, 10_000)
})
