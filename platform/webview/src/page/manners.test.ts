/*
 * Opens a real window and sends it mouse and key events through the page's debugger, to check when
 * the text menu appears and that its entries change the field.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { app, createWindow } from '../index.ts'
import { endBrowsers } from '../runtime.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'webview-manners-'))

afterAll(async () => {
  // The browsers end first, since they may still be using files in the folder.
  await endBrowsers()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

test('a right click offers what can be done with text, unless the page does something itself', async () => {
  app.setPath('userData', folder)
  app.on('windowsClosed', () => undefined)
  const { page } = createWindow()
  await page.load('data:text/html,<body style="margin:0"><input style="width:200px;height:40px" value="moved">')
  await page.debugger.attach()
  const rightClick = async (x: number, y: number) => {
    for (const type of ['mousePressed', 'mouseReleased'])
      await page.debugger.send('Input.dispatchMouseEvent', { type, x, y, button: 'right', clickCount: 1 })
  }
  const press = async (...keys: string[]) => {
    for (const key of keys)
      for (const type of ['keyDown', 'keyUp']) await page.debugger.send('Input.dispatchKeyEvent', { type, key })
  }
  const value = () => page.runScript(`document.querySelector('input').value`)
  const isOpen = () => page.runScript(`!!document.querySelector(':popover-open')`)

  // With text selected the menu offers cut, copy, paste and select all, so one ArrowDown reaches
  // cut. Once the field is empty nothing is selected, paste comes first, and the same keys bring
  // "moved" back.
  await page.runScript(`document.querySelector('input').select()`)
  await rightClick(100, 20)
  await press('ArrowDown', 'Enter')
  await vi.waitFor(async () => expect(await value()).toBe(''))
  await rightClick(100, 20)
  await press('ArrowDown', 'Enter')
  await vi.waitFor(async () => expect(await value()).toBe('moved'))

  // This point lies outside the field of 200 by 40 pixels and nothing is selected, so there is
  // nothing to offer.
  await rightClick(300, 300)
  expect(await isOpen()).toBe(false)
  // This listener is added after the menu's own, which must still run later to see that the event
  // was prevented.
  await page.runScript(`addEventListener('contextmenu', (event) => event.preventDefault())`)
  await rightClick(100, 20)
  expect(await isOpen()).toBe(false)
})
