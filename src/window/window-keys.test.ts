import { createWindow } from 'desktop-webview'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startWebview } from '../common/test-webview.ts'
import { handleWindowKeys } from './window-keys.ts'

startWebview()

test('keys of the window zoom within bounds and open the tools; others are for the page', async () => {
  const window = createWindow()
  const { page } = window
  const toggle = vi.spyOn(page, 'toggleDeveloperTools').mockImplementation(() => undefined)
  const quit = vi.fn()
  const releases = handleWindowKeys(page, 'linux', quit)
  await page.load('data:text/html,')
  window.show()
  await page.runScript(`pressed = ''; addEventListener('keydown', ({ key }) => { pressed += key })`)
  await page.debugger.attach()
  const press = async (key: string, code: string, modifiers = 0) => {
    for (const type of ['rawKeyDown', 'keyUp'])
      await page.debugger.send('Input.dispatchKeyEvent', { type, key, code, modifiers })
  }
  const [alt, control, shift] = [1, 2, 8]
  const level = async (expected: number) => await vi.waitFor(() => expect(page.zoomLevel).toBe(expected))

  for (let time = 0; time < 6; time += 1) await press('=', 'Equal', control)
  await level(4)
  await press('-', 'Minus', control)
  await level(3)
  await press('0', 'Digit0', control)
  await level(0)
  await press('F12', 'F12')
  await press('I', 'KeyI', control | shift)
  await press('+', 'Equal', control | alt)
  await press('q', 'KeyQ', control | shift)
  await press('q', 'KeyQ', control)
  await press('F12', 'F12', shift)
  await vi.waitFor(async () => expect(await page.runScript('pressed')).toBe('+qF12'))
  expect(toggle).toHaveBeenCalledTimes(2)
  expect(quit).toHaveBeenCalledTimes(1)

  for (const release of releases) release()
  for (const release of handleWindowKeys(page, 'darwin', quit)) onTestFinished(release)
  await vi.waitFor(async () => {
    await press('F12', 'F12')
    expect(await page.runScript('pressed')).toContain('F12F12')
  })
})
