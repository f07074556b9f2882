/*
 * Drives real windows on a test display through the public functions and checks the outcome from
 * two sides: scripts run inside the page, and plain X11 requests that see what a window manager
 * would. The tests share one display, one folder with the browser's data and one X connection, all
 * set before the first test. They run in order and destroy their windows, since a window is looked
 * up by its title. Most steps follow one pattern: listen for the event, act, then wait until page
 * or display agrees, because calls on a window return before their work is done.
 */
import { spawn } from 'node:child_process'
import { chownSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { findChromium } from './browser/find.ts'
import type { Window, WindowEvents } from './index.ts'
import {
  allWindows,
  app,
  createWindow,
  displayAtCursor,
  primaryDisplay,
  showMessageBox,
  showOpenDialog,
} from './index.ts'
import type { DesktopPage } from './page/page.ts'
import { pages, restBrowser } from './runtime.ts'
import { hasDisplay, startDisplay } from './test-display.ts'
import type { XConnection } from './x11/connection.ts'
import { words } from './x11/connection.ts'
import { nativeWindows } from './x11/windows.ts'

let display: Awaited<ReturnType<typeof startDisplay>>
/**
 * Holds the browser's user data under "browser", and the files that the open dialog is to list.
 */
let folder: string
let x: XConnection

// Without a display the whole group is skipped, the start of the display included.
describe.skipIf(!hasDisplay)('on a display', () => {
  beforeAll(async () => {
    display = await startDisplay()
    ;({ x, folder } = display)
  })

  afterAll(() => display.end())

  test('a window is out of sight until it is shown, and its close button asks first', async () => {
    const window = createWindow({ title: 'Main', width: 700, height: 500, minWidth: 300 })
    // Both are awaited together: the event may come before the load has ended, and would be missed
    // if it were listened for afterwards.
    await Promise.all([next(window, 'readyToShow'), window.page.load('data:text/html,<title>Its own</title>Hello')])
    expect(await isMapped('Its own')).toBe(false)
    const shown = next(window, 'focus')
    window.show()
    await shown
    expect(await isMapped('Its own')).toBe(true)
    // GetProperty for WM_NORMAL_HINTS, 18 words long. The value starts after the 32 bytes of the
    // reply's head, and the smallest width lies 20 bytes into it. The hints count the display's
    // own pixels, two for each of the page's here, so a minWidth of 300 reads as 600.
    const hints = await x.ask(20, 0, words(await find('Its own'), 40, 0, 0, 18))
    expect(hints.readUInt32LE(32 + 20)).toBe(600)
    const opened = vi.fn()
    window.page.on('newWindow', opened)
    const { workArea } = await primaryDisplay()
    expect(await displayAtCursor()).toMatchObject({ workArea })
    // Asking for the displays must not show up as a window that the page has opened.
    expect(opened).not.toHaveBeenCalled()
    // The content gets the size asked for. The left edge is centred in the work area less the 16
    // that are kept free for a frame: in one 1280 wide that is (1280 - 16 - 700) / 2 = 282.
    expect(await window.page.runScript('[innerWidth, innerHeight, screenX]')).toEqual([
      700,
      500,
      (workArea.width - 16 - 700) / 2,
    ])

    // Cancelling keeps the window alive, so that the close button merely hides it. The listener
    // stays until release() below, or the window could not be closed later on.
    const release = window.on('close', (event) => {
      event.cancel()
      window.hide()
    })
    await Promise.all([next(window, 'hide'), closeAsUser('Its own')])
    expect([window.visible, window.destroyed, await isMapped('Its own')]).toEqual([false, false, false])
    // Out of sight, it rests.
    await vi.waitFor(async () => expect(await window.page.runScript('document.hidden')).toBe(true))

    // Whoever starts the browser itself means the application that it belongs to.
    const activated = new Promise((resolve) => app.once('activated', () => resolve(true)))
    // Chromium refuses to run as root unless its sandbox is off.
    const root = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    // A second start with the same user data folder hands over to the browser that is already
    // running, and that is what the application hears of as "activated".
    spawn(findChromium(), [`--user-data-dir=${path.join(folder, 'browser')}`, '--ozone-platform=x11', ...root])
    expect(await activated).toBe(true)

    release()
    window.show()
    // Right after a refused close the browser is still putting its own question away, and hears no other.
    const again = setInterval(() => closeAsUser('Its own').catch(() => undefined), 100)
    // The question is repeated every 100 ms until one gets through. A try that no longer finds the
    // window fails quietly.
    await next(window, 'closed')
    clearInterval(again)
    expect(allWindows()).toEqual([])
  })

  test('a window that is too large for the display leaves room for its title bar there, also by its smallest size', async () => {
    // Both heights exceed the display. In a work area 600 high the room is 560, which becomes the
    // height of the content and also the lower limit, written to the hints as 1120.
    const window = createWindow({ height: 9000, minHeight: 8000 })
    await window.page.load('data:text/html,<title>Large</title>')
    window.show()
    const room = (await primaryDisplay()).workArea.height - 40
    await vi.waitFor(async () => expect(await window.page.runScript('innerHeight')).toBe(room))
    const hints = await x.ask(20, 0, words(await find('Large'), 40, 0, 0, 18))
    expect(hints.readUInt32LE(32 + 24)).toBe(2 * room)
    window.destroy()
  })

  test('a window that was there before anyone watched the display is found', async () => {
    const window = createWindow()
    await window.page.load('data:text/html,<title>Here before</title>')
    const id = await find('Here before')
    // A second watcher, started after the window exists, has seen no event of its creation and has
    // to find it among those already there.
    const windows = await nativeWindows(process.env.DISPLAY!)
    expect((await windows.adopt('Here before', Promise.resolve()))?.id).toBe(id)
    windows.close()
    window.destroy()
  })

  test('what the browser finds spoilt in its own folder, as after a full disk, opens no window beside ours', async () => {
    await restBrowser('')
    const settings = path.join(folder, 'browser', 'Default', 'Preferences')
    // The browser may not have written this folder yet.
    mkdirSync(path.dirname(settings), { recursive: true })
    // Not valid JSON, so the browser can't read its settings when it next starts.
    writeFileSync(settings, 'half writ')
    const window = createWindow()
    await window.page.load('data:text/html,<title>Ours</title>')
    // Waits until our window is there, so that the titles are read at a time when the browser has
    // started.
    await find('Ours')
    expect([...(await titles()).values()].join()).not.toContain('Profile error')
    window.destroy()
  })

  test('windows open also after the system has cleared its temporary folder', async () => {
    const open = async () => {
      const window = createWindow()
      await window.page.load('data:text/html,here')
      return window
    }
    const windows = [await open()]
    // The entry in the user data folder is a symbolic link into a temporary folder, so its target
    // tells where the browser keeps its socket.
    const place = path.dirname(readlinkSync(path.join(folder, 'browser', 'SingletonSocket')))
    // Sockets in use are left alone.
    rmSync(path.join(place, 'SingletonCookie'))
    // Opening still works with part of the folder gone, and the first window survives it, as the
    // list checked below shows.
    windows.push(await open())

    rmSync(place, { recursive: true })
    // Giving a folder to another user takes root, so other users test the plain loss alone.
    if (process.getuid!() === 0) {
      // Somebody else has taken its name since.
      mkdirSync(place)
      writeFileSync(path.join(place, 'SingletonSocket'), '')
      chownSync(place, 1, 1)
      onTestFinished(() => rmSync(place, { recursive: true }))
    }
    const gone = new Promise((resolve) => app.once('childGone', resolve))
    // This request is what brings the loss to light: the browser is reported as killed and the two
    // earlier windows are destroyed with it. The listener has to be there before.
    createWindow()
    expect(await gone).toMatchObject({ type: 'browser', reason: 'killed' })
    expect(windows.map(({ destroyed }) => destroyed)).toEqual([true, true])
    // A fresh browser serves the next window.
    const last = await open()
    last.destroy()
  })

  test('a small window in the corner leaves the keyboard where it is, also when it has changed its size out of sight', async () => {
    const main = createWindow()
    await main.page.load('data:text/html,<title>Far away</title>')
    const focused = next(main, 'focus')
    main.show()
    await focused
    const card = createWindow({ width: 300, height: 150, resizable: false, frameless: true, alwaysOnTop: true })
    // The field would take the keyboard if showing the window activated it.
    await card.page.load('data:text/html,<input autofocus>')
    const { workArea } = await primaryDisplay()
    // Sixteen pixels from the right and lower edges: 300 + 16 = 316 from the right, and for a
    // height of 150 the top is 166 above the lower edge.
    const corner = (height: number) => ({
      x: workArea.width - 316,
      y: workArea.height - height - 16,
      width: 300,
      height,
    })
    const state = '[screenX, screenY, innerWidth, innerHeight, document.hasFocus()]'
    // The second round changes the height from 150 to 100 while the card is hidden. As the card
    // can't be resized by the user, its limits have to follow before the new size can hold.
    for (const height of [150, 100]) {
      card.setBounds(corner(height))
      const shown = next(card, 'show')
      card.showInactive()
      await shown
      const { x, y, width } = corner(height)
      // Place and size reach the page some time after the event, hence the waiting. The last entry
      // shows that the page doesn't believe it has the keyboard.
      await vi.waitFor(async () => expect(await card.page.runScript(state)).toEqual([x, y, width, height, false]))
      expect([main.focused, card.focused]).toEqual([true, false])
      const hidden = next(card, 'hide')
      card.hide()
      await hidden
    }
    card.destroy()

    // Far off to the right, above the top and much too high. The width isn't given and stays as it
    // was.
    main.setBounds({ x: 9000, y: -50, height: 90_000 })
    await vi.waitFor(async () => {
      const [x, y, width, height] = await main.page.runScript<number[]>('[screenX, screenY, innerWidth, innerHeight]')
      // Pushed back until the right edge meets that of the work area and the top is at 0. The
      // height may differ by less than 2, the same tolerance with which moveWindow stops waiting.
      expect([x! + width!, y]).toEqual([workArea.width, 0])
      expect(Math.abs(height! - workArea.height)).toBeLessThan(2)
    })

    // Its display has gone, and whoever asks for it finds it again.
    x.request(12, 0, words(await find('Far away'), 1, 7000))
    const place = () => main.page.runScript<number>('screenX')
    // The browser has to know the far place first, or show() would find nothing to correct.
    await vi.waitFor(async () => expect(await place()).toBe(3500))
    // The window counts as visible already, so no "show" event comes of this, but a window shown
    // before is checked against the displays again.
    main.show()
    await vi.waitFor(async () => expect(await place()).toBeLessThan(workArea.width / 2))
    // Another display is smaller.
    const height = () => main.page.runScript<number>('innerHeight')
    // The mask 8 sets the height alone, 200 more than the work area has, doubled for the display's
    // pixels.
    x.request(12, 0, words(await find('Far away'), 8, 2 * (workArea.height + 200)))
    await vi.waitFor(async () => expect(await height()).toBe(workArea.height + 200))
    main.show()
    await vi.waitFor(async () => expect(await height()).toBeLessThan(workArea.height))

    // Nobody here looks after windows, and yet it can be put away and comes back.
    main.minimize()
    // The page itself must notice that it can't be seen, not just the window object.
    await vi.waitFor(async () => expect(await main.page.runScript('document.hidden')).toBe(true))
    main.restore()
    await vi.waitFor(async () =>
      expect(await main.page.runScript('[document.hidden, document.hasFocus()]')).toEqual([false, true]),
    )
    main.destroy()
  })

  test('a title that the page may not change stays the one that the window was given', async () => {
    const window = createWindow({ title: 'Given' })
    window.page.on('titleChanged', (event) => event.cancel())
    await window.page.load('data:text/html,<title>Its own</title>')
    // Cancelling the event puts the given title back into the document, so the page reads it too.
    await vi.waitFor(async () => expect(await window.page.runScript('document.title')).toBe('Given'))
    window.destroy()
  })

  test('dialogs answer by each button, the one with the focus and by being closed, and hold their window meanwhile', async () => {
    const window = createWindow()
    await window.page.load('data:text/html,owner')
    window.show()
    const options = { message: 'Sure?', detail: '<b>not markup</b>', buttons: ['No', 'Yes', 'Maybe'], defaultId: 1 }

    // Not awaited here: the promise settles once the dialog has been answered, and until then the
    // dialog can be examined.
    const byButton = showMessageBox(options, window)
    const box = await dialog()
    // What a screen reader says when the keyboard arrives there.
    const { nodes } = await accessibilityOf(box)
    expect(nodes.find(({ role }) => role.value === 'alertdialog')).toMatchObject({
      name: { value: 'Sure?' },
      description: { value: options.detail },
    })
    // The owner counts as disabled for as long as a modal dialog of its own is open.
    expect(window.enabled).toBe(false)
    await vi.waitFor(() => expect(window.focused).toBe(false))
    // Whoever turns to the owner is sent on to the dialog: the owner gains the focus and then
    // loses it again.
    const turnedTo = new Promise((resolve) => window.once('focus', resolve))
    window.focus()
    await turnedTo
    await vi.waitFor(() => expect(window.focused).toBe(false))
    // The markup comes back as text, tags included, so it was never parsed.
    expect(await box.runScript(`document.querySelector('p').textContent`)).toBe(options.detail)
    // The buttons stand in reverse: the first in the document is "Maybe", with index 2 in the
    // options, and the last is index 0. The answer counts by the options.
    await box.runScript('document.querySelector("button").click()')
    expect(await byButton).toEqual({ response: 2 })
    expect(window.enabled).toBe(true)

    const byDefault = showMessageBox(options)
    // The button with the keyboard is the one named by defaultId.
    await (await dialog()).runScript('document.activeElement.click()')
    expect(await byDefault).toEqual({ response: 1 })
    const byClosing = showMessageBox({ ...options, cancelId: 2 })
    ;(await dialog()).close()
    // Closing answers with cancelId, whichever button has the focus.
    expect(await byClosing).toEqual({ response: 2 })

    // The window is as high as its text, however long that is.
    for (const count of [20, 25, 30]) {
      // Fourteen characters each time, so texts of 280, 350 and 420 characters that wrap into
      // different numbers of lines.
      const answer = showMessageBox({ ...options, detail: 'Now or never. '.repeat(count) })
      const page = await dialog()
      // What is left between the height of the window and that of its document: near zero means
      // neither a gap nor a scroll bar.
      const room = 'innerHeight - document.documentElement.getBoundingClientRect().height'
      await vi.waitFor(async () => expect(Math.abs(await page.runScript(room))).toBeLessThan(1))
      page.close()
      await answer
    }

    // Thirty line breaks make the text longer than what shows, so the button listed in
    // afterReading starts out disabled.
    const byReading = showMessageBox({
      message: 'Delete?',
      detail: `Keep all${'\n'.repeat(30)}or not`,
      buttons: ['OK', 'Cancel'],
      defaultId: 1,
      afterReading: [0],
      field: 'tea',
    })
    const long = await dialog()
    // Index 0 is the last button in the document.
    const ok = `[...document.querySelectorAll('button')].at(-1)`
    expect(await long.runScript(`[${ok}.textContent, ${ok}.disabled]`)).toEqual(['OK', true])
    // Far beyond the end, which the browser cuts down to the end of the text.
    await long.runScript(`document.querySelector('p').scrollTo(0, 10000)`)
    await vi.waitFor(async () => expect(await long.runScript(`${ok}.disabled`)).toBe(false))
    await long.runScript(`document.querySelector('input').value += '!'; ${ok}.click()`)
    expect(await byReading).toEqual({ response: 0, text: 'tea!' })
    window.destroy()
  })

  test('an open dialog lists folders first and answers what was chosen', async () => {
    const place = path.join(folder, 'place')
    // Made in the wrong order on purpose, and the file's name starts with a digit: sorting by name
    // alone would put it first.
    for (const name of ['b folder', 'a folder']) mkdirSync(path.join(place, name), { recursive: true })
    writeFileSync(path.join(place, '1 file.txt'), '')
    const names = `[...document.querySelectorAll('[role=option]')].map((row) => row.textContent)`
    const open = async (kind: { files?: boolean; folders?: boolean }) => {
      const answer = showOpenDialog(kind)
      const page = await dialog()
      // Leads the dialog to the prepared folder by the page's own function.
      await page.runScript(`show(${JSON.stringify(place)})`)
      expect(await page.runScript(names)).toEqual(['a folder', 'b folder', '1 file.txt'])
      return { answer, page }
    }
    const folders = await open({ folders: true })
    // Nothing is active at first, so the first press reaches "a folder" and the second "b folder".
    for (const key of ['ArrowDown', 'ArrowDown']) await press(folders.page, key)
    await folders.page.runScript(`document.getElementById('open').click()`)
    expect(await folders.answer).toEqual({ cancelled: false, paths: [path.join(place, 'b folder')] })

    const files = await open({ files: true })
    await press(files.page, 'Escape')
    expect(await files.answer).toEqual({ cancelled: true, paths: [] })

    // The next dialog begins there, tells of a path that leads nowhere, and makes a folder.
    const third = showOpenDialog({ folders: true })
    const page = await dialog()
    // "b folder" was chosen while its parent was open, and the dialog remembers the parent.
    await vi.waitFor(async () => expect(await page.runScript('path.value')).toBe(place))
    await press(page, 'ArrowDown')
    const { nodes } = await accessibilityOf(page)
    const { properties } = nodes.find(({ role }) => role.value === 'listbox')
    const active = properties.find(({ name }: { name: string }) => name === 'activedescendant')
    // The keyboard stays on the list itself, and assistive technology learns of the active row by
    // this reference.
    expect(active.value.relatedNodes[0].idref).toBe('option-0')
    await page.runScript(`path.value = '/no/such/place'; path.focus()`)
    await press(page, 'Enter')
    const said = `document.querySelector('[role=alert]').textContent`
    await vi.waitFor(async () => expect(await page.runScript(said)).toBe('There is no folder “/no/such/place”.'))
    for (const [name, problem] of [
      ['../elsewhere', 'The folder “../elsewhere” can’t be made here.'],
      ['a folder', 'There is already something called “a folder”.'],
      ['tea', ''],
    ]) {
      // The first click on the button brings up the field for the name, and a click with the field
      // open makes the folder. So the extra click is needed just when the field is hidden.
      await page.runScript(`document.getElementById('name').hidden && make.click()`)
      await page.runScript(`document.getElementById('name').value = '${name}'; make.click()`)
      await vi.waitFor(async () => expect(await page.runScript(said)).toBe(problem))
    }
    // The dialog goes into the folder it has made, and that folder is the answer when it is
    // confirmed as it stands.
    await vi.waitFor(async () => expect(await page.runScript('path.value')).toBe(path.join(place, 'tea')))
    await page.runScript(`open.click()`)
    expect((await third).paths).toEqual([path.join(place, 'tea')])

    // Whoever has chosen the folder that was open most often wants it again.
    const fourth = showOpenDialog({ files: true })
    const again = await dialog()
    // This time the chosen folder was the open one, so the dialog begins inside it and not in its
    // parent.
    await vi.waitFor(async () => expect(await again.runScript('path.value')).toBe(path.join(place, 'tea')))
    await again.runScript(`path.value = ${JSON.stringify(path.join(place, '1 file.txt'))}; path.focus()`)
    await press(again, 'Enter')
    expect((await fourth).paths).toEqual([path.join(place, '1 file.txt')])

    const fifth = showOpenDialog({ folders: true })
    const beside = await dialog()
    // A chosen file leaves its own folder as the next starting place.
    await vi.waitFor(async () => expect(await beside.runScript('path.value')).toBe(place))
    await press(beside, 'Escape')
    await fifth
  })
})

/**
 * To be called before the action that causes the event: one that has already passed isn't seen,
 * and the promise would stay pending until the test times out.
 */
function next(window: Window, event: keyof WindowEvents): Promise<unknown> {
  return new Promise((resolve) => window.once(event, resolve))
}

/**
 * Polls until a dialog's page has finished loading and takes the first one found. The tests
 * therefore finish one dialog before they open the next.
 */
async function dialog(): Promise<DesktopPage> {
  return await vi.waitFor(async () => {
    const page = [...pages].find(({ url, loading }) => url.startsWith('desktop-dialog:') && !loading)
    if (!page) throw new Error('No dialog is open')
    return page
  })
}

/**
 * The tree comes from the browser over the page's session, so it shows what assistive technology
 * gets and not merely the attributes in the markup.
 */
async function accessibilityOf(page: DesktopPage): Promise<{ nodes: any[] }> {
  const { session } = await page.opened
  return await session.send('Accessibility.getFullAXTree')
}

/** As the page hears it; a key of the browser's own would be lost while the window is being shown. */
async function press(page: DesktopPage, key: string) {
  // Bubbles, so that listeners further up hear it, and is cancelable, so that they can prevent the
  // default. The key goes into a quoted string as it is, which suits plain names such as "Enter".
  const event = `new KeyboardEvent('keydown', { key: '${key}', bubbles: true, cancelable: true })`
  await page.runScript(`document.activeElement.dispatchEvent(${event}); 0`)
}

// ---- what a window manager would see and do

async function find(title: string): Promise<number> {
  return await vi.waitFor(async () => {
    for (const [window, name] of await titles()) if (name.startsWith(title)) return window
    throw new Error(`No window is called ${title}`)
  })
}

async function titles(): Promise<Map<number, string>> {
  // QueryTree lists the direct children of the root: after a head of 32 bytes comes one window
  // number every four bytes. Hidden windows are listed as well, which lets isMapped find them.
  const tree = await x.ask(15, 0, words(x.root))
  const found = new Map<number, string>()
  for (let at = 32; at < tree.length; at += 4) {
    const window = tree.readUInt32LE(at)
    // GetProperty for WM_NAME, up to 100 words or 400 bytes. A window without a name ends up with
    // an empty one.
    const name = await x.ask(20, 0, words(window, 39, 0, 0, 100))
    found.set(window, name.toString('utf8', 32))
  }
  return found
}

async function isMapped(title: string): Promise<boolean> {
  // GetWindowAttributes gives the map state in byte 26, where 2 means viewable: the window is
  // mapped and so are those above it.
  return (await x.ask(3, 0, words(await find(title))))[26] === 2
}

/**
 * Sends what a window manager sends when the close button is pressed: a request that the window
 * may refuse, not the end of its connection.
 */
async function closeAsUser(title: string) {
  const window = await find(title)
  const atom = async (name: string) => {
    // InternAtom takes the length of the name in two bytes, two unused ones and then the name. The
    // names used here are 12 and 16 bytes long and so fill whole words. The atom is at byte 8 of
    // the reply.
    const head = Buffer.alloc(4)
    head.writeUInt16LE(name.length)
    return (await x.ask(16, 0, Buffer.concat([head, Buffer.from(name)]))).readUInt32LE(8)
  }
  // A ClientMessage of 32 bits per item: 4 bytes of head and seven words make the 32 bytes that
  // every X event has.
  const message = Buffer.concat([
    Buffer.from([33, 32, 0, 0]),
    words(window, await atom('WM_PROTOCOLS'), await atom('WM_DELETE_WINDOW'), 0, 0, 0, 0),
  ])
  // SendEvent with an empty event mask delivers to the client that created the window, here the
  // browser.
  x.request(25, 0, Buffer.concat([words(window, 0), message]))
}
