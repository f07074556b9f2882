/*
 * Two of these tests compare bytes and text and run on every platform; the rest need a Windows
 * desktop. Those open real windows through the code under test, then look at them and send them
 * input with direct calls into `user32.dll`. A window reacts in its own time, so its state is
 * polled with `vi.waitFor` instead of being read once. Random titles keep the windows of different
 * runs apart.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { imageFromBitmap } from '../image.ts'
import { explorerSelection } from '../system.ts'
import { allDrives } from './drives.ts'
import { iconResource } from './icon.ts'
import { openLibrary } from './library.ts'
import { showSystemBox } from './message-box.ts'
import { nativeWindows } from './native-windows.ts'
import { TrayIcon } from './tray-icon.ts'

test('an icon stands on its head, and hides none of its pixels', () => {
  const [red, blue] = [Buffer.from([0, 0, 255, 255]), Buffer.from([255, 0, 0, 128])]
  const icon = iconResource({ width: 1, height: 2, bitmap: Buffer.concat([red, blue]) })
  // The height is 2 × 2 = 4, because an icon's header counts the rows of its mask together with
  // those of its picture.
  expect([icon.readInt32LE(4), icon.readInt32LE(8)]).toEqual([1, 4])
  // After the header of 40 bytes the bottom row comes first, so blue precedes red. The mask has
  // one bit per pixel and pads each row to 4 bytes: two rows make 8 bytes, and a zero bit hides
  // nothing.
  expect(icon.subarray(40)).toEqual(Buffer.concat([blue, red, Buffer.alloc(8)]))
})

describe.runIf(process.platform === 'win32')('on Windows', () => {
  test('every drive can be chosen', async () => {
    expect(await allDrives()).toContain('C:\\')
  })

  test("another program's window is found, hidden, shown and changed", async () => {
    const mark = `window-${crypto.randomUUID()}`
    const windows = await nativeWindows()
    onTestFinished(windows.close)
    const window = (await windows.adopt(mark, otherWindow(mark)))!
    const user = await userCalls()
    const isVisible = () => user('IsWindowVisible', 'int', 'intptr_t')(window.id) !== 0
    const style = (name: number) => Number(user('GetWindowLongPtrW', 'intptr_t', 'intptr_t', 'int')(window.id, name))
    // The other process creates its window visible, so only the adoption can have hidden it.
    await vi.waitFor(() => expect(isVisible()).toBe(false))
    const heard: unknown[] = []
    window.events = {
      focused: (on) => heard.push(['focused', on]),
      minimized: (on) => heard.push(['minimized', on]),
    }
    window.setFrameless()
    window.setStates({ above: true, skipTaskbar: true })
    await window.show(true)
    await vi.waitFor(() => expect(isVisible()).toBe(true))
    await vi.waitFor(() => expect(heard).toContainEqual(['focused', true]))
    // These are the two bits of the window style that make up a caption.
    expect(style(-16) & 0x00c00000).toBe(0)
    // In the extended style, 0x08 keeps a window on top and 0x80 makes it a tool window, which
    // gets no taskbar button.
    await vi.waitFor(() => expect(style(-20) & 0x88).toBe(0x88))
    window.flash(true)
    await window.minimize()
    await vi.waitFor(() => expect(heard).toContainEqual(['minimized', true]))
    await window.hide()
    // A minimised window still counts as visible, so this can't pass on account of the step
    // before.
    await vi.waitFor(() => expect(isVisible()).toBe(false))
  })

  test("the system's own box shows what its buttons do, and answers which one was pressed", async () => {
    const title = `box ${crypto.randomUUID()}`
    // Not awaited here: the promise settles only once a button is pressed, which happens further
    // down.
    const answer = showSystemBox({ title, text: '没有浏览器', buttons: ['退出', '重试'], defaultId: 1 })
    const user = await userCalls()
    const find = user('FindWindowW', 'intptr_t', 'str16', 'str16')
    await vi.waitFor(() => expect(find('#32770', title)).not.toBe(0))
    const text = Buffer.alloc(64)
    // The number of the control that carries the second label, not its place in `buttons`.
    const second = 7
    await vi.waitFor(() => {
      const length = user(
        'GetDlgItemTextW',
        'uint32_t',
        'intptr_t',
        'int',
        'void *',
        'int',
      )(...[find('#32770', title), second, text, 32])
      // The call returns a count of UTF-16 units, two bytes each: 2 units make 4 bytes. The 32
      // passed above is likewise the room in units for the 64 bytes of `text`.
      expect(text.toString('utf16le', 0, length * 2)).toBe('重试')
    })
    // The dialog receives the command that a click on this button would send it.
    user(
      'PostMessageW',
      'int',
      'intptr_t',
      'uint32_t',
      'uintptr_t',
      'intptr_t',
    )(find('#32770', title), 0x111, second, 0)
    // The answer is the index in `buttons`, 1, and not the control's number, 7.
    expect(await answer).toBe(1)
  })

  test('the tray icon passes clicks on, and what is chosen in its menu', async () => {
    const clicked = vi.fn()
    const chosen = vi.fn()
    const tray = new TrayIcon(imageFromBitmap(Buffer.alloc(4, 255), { width: 1, height: 1 }), clicked)
    onTestFinished(() => tray.remove())
    tray.setToolTip('微光')
    tray.setMenu([
      { label: 'First', click: () => chosen('first') },
      { type: 'separator' },
      { label: 'R&D', click: () => chosen('second') },
    ])
    await tray.shown
    const user = await userCalls()
    const window = user('FindWindowW', 'intptr_t', 'str16', 'str16')('STATIC', 'desktop-webview tray')
    const post = user('PostMessageW', 'int', 'intptr_t', 'uint32_t', 'uintptr_t', 'intptr_t')
    // The last number is the mouse message that the icon reports: 0x202 for the left button
    // released, 0x205 below for the right one.
    post(window, 0x8001, 0, 0x202)
    await vi.waitFor(() => expect(clicked).toHaveBeenCalledOnce())
    post(window, 0x8001, 0, 0x205)
    const menu = user('FindWindowW', 'intptr_t', 'str16', 'str16')
    await vi.waitFor(() => expect(menu('#32768', null)).not.toBe(0))
    // Down, down, Enter: the first selects `First`, the second skips the separator and lands on
    // `R&D`.
    for (const key of [0x28, 0x28, 0x0d]) post(window, 0x100, key, 1)
    await vi.waitFor(() => expect(chosen.mock.calls).toEqual([['second']]))
  })
})

test("a file is shown by a path that the file manager's own rules read", () => {
  // The quotes enclose the path alone and leave `/select,` outside, and slashes become
  // backslashes.
  expect(explorerSelection('C:/My files/a b.txt')).toEqual(['/select,"C:\\My files\\a b.txt"'])
})

async function userCalls() {
  const { default: koffi } = await import('koffi')
  return openLibrary(koffi, 'user32.dll')
}

/** A window of another process, as the browser's are. */
async function otherWindow(title: string): Promise<void> {
  // Resolved to a full path here, since a script given with `-e` would look for modules from its
  // working directory.
  const koffi = createRequire(import.meta.url).resolve('koffi')
  // The source text of `openLibrary` is pasted into the script, so that function may use nothing
  // but its parameters and globals. The timer keeps the process alive and handles the window's
  // messages, without which calls from outside would get no response.
  const script = `
    const koffi = require(${JSON.stringify(koffi)})
    const call = (${openLibrary})(koffi, 'user32.dll')
    const numbers = (count) => Array(count).fill('intptr_t')
    const create = call('CreateWindowExW', 'intptr_t', 'uint32_t', 'str16', 'str16', 'uint32_t', ...numbers(8))
    create(0, 'STATIC', ${JSON.stringify(title)}, 0x10cf0000, 0, 0, 300, 200, 0, 0, 0, 0)
    const peek = call('PeekMessageW', 'int', 'void *', 'intptr_t', 'uint32_t', 'uint32_t', 'uint32_t')
    const dispatch = call('DispatchMessageW', 'intptr_t', 'void *')
    const message = Buffer.alloc(48)
    setInterval(() => { while (peek(message, 0, 0, 0, 1)) dispatch(message) }, 5)
    console.log('open')`
  const child = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  // Registered before the wait, so that the child is ended even when it never reports.
  onTestFinished(() => void child.kill())
  await once(child.stdout, 'data')
}
