/*
 * Checks a view laid over a window by acting as the user of that window on a test display. Mouse
 * and keyboard events go to the window's page, which has to pass them on, and the results are read
 * from the view's page. A local server supplies the documents. One window and one view serve the
 * whole suite, so the tests depend on their order: visibility carries over from one to the next,
 * and the last test destroys the window.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { OpenedWindow } from './browser/browser.ts'
import type { PageDialog, View, Window } from './index.ts'
import { createChildView, createWindow, theme } from './index.ts'
import type { DesktopPage } from './page/page.ts'
import { hasDisplay, startDisplay } from './test-display.ts'
import { dragFiles } from './x11/drag-source.ts'

/**
 * The view's place in the window. `click` adds its corner to what it is given, so `click(20, 20)`
 * presses at 120, 70 in the window.
 */
const AREA = { x: 100, y: 50, width: 600, height: 400 }
let display: Awaited<ReturnType<typeof startDisplay>>
let server: Server
let origin: string
let window: Window
let view: View

/**
 * The pages by their path. A path that is not listed, such as `/private` or `/file`, is answered
 * with the word `text`, which the tests for signing in and for downloads expect.
 */
const DOCUMENTS: Record<string, string> = {
  '/application': '<!doctype html><body style="background:white">',
  '/form': `<!doctype html><body style="margin:0;background:rgb(0,128,0)"><input id="text" style="width:90px;height:40px">
    <select id="list" style="position:absolute;left:200px;top:0;width:90px;height:40px">
      <option>one<optgroup label="more"><option>two</option></optgroup></select>`,
  '/buttons': `<!doctype html><body style="margin:0"><script>
    clicked = []
    for (let index = 0; index < 100; index += 1) {
      const button = document.createElement('button')
      button.style.cssText = 'position:absolute;width:50px;height:50px;left:' + (index % 10) * 50 + 'px;top:' + Math.floor(index / 10) * 50 + 'px'
      button.onclick = () => clicked.push(index)
      document.body.append(button)
    }</script>`,
  '/draft': `<!doctype html><title>Draft</title><body style="margin:0"><input id="text" style="width:90px;height:40px">
    <script>onbeforeunload = (event) => event.preventDefault()</script>`,
  '/sound': '<script>player = new Audio(); context = new AudioContext()</script>',
  '/drop': `<!doctype html><body style="height:300px"><script>
    dropped = []
    document.ondragover = (event) => event.preventDefault()
    document.ondrop = async (event) => {
      event.preventDefault()
      const [file] = event.dataTransfer.files
      dropped.push([file.name, await file.text(), globalThis.desktop?.paths([file])[0]])
    }</script>`,
}

describe.skipIf(!hasDisplay)('a view in a window', () => {
  beforeAll(async () => {
    server = createServer((request, response) => {
      if (request.url === '/private' && request.headers.authorization !== `Basic ${btoa('k:x')}`)
        return void response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
      // For other paths this is `false`, which adds no header when it is spread below.
      const attachment = request.url === '/file' && { 'content-disposition': 'attachment; filename="report.txt"' }
      response.writeHead(200, { 'content-type': attachment ? 'text/plain' : 'text/html', ...attachment })
      response.end(DOCUMENTS[request.url!] ?? 'text')
    })
    // Port 0 lets the system pick a free one, so `origin` can be put together only after the
    // server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    display = await startDisplay()
    const script = path.join(display.folder, 'bridge.js')
    // Only the window's page is given this bridge. In the view `globalThis.desktop` stays
    // undefined, which the test for dragged files relies on.
    writeFileSync(script, `desktopBridge.expose('desktop', { paths: desktopBridge.pathsForFiles })`)
    window = createWindow({ width: 800, height: 500, page: { bridge: { script, origin } } })
    await window.page.load(`${origin}/application`)
    window.show()
    view = createChildView({ partition: 'view' })
    window.addView(view)
    view.setBounds(AREA)
    view.setVisible(true)
    // `click` and `press` send their events through this debugger, so it must be attached before
    // the first test.
    await window.page.debugger.attach()
  })

  afterAll(async () => {
    await display.end()
    // Connections that the browser keeps open would otherwise hold up the server's closing.
    server.closeAllConnections()
    server.close()
  })

  test('its page is drawn and takes the keyboard and what is chosen from its lists', async () => {
    await view.page.load(`${origin}/form`)
    // A window's page may go; what was laid over it stays.
    for (const address of ['/application', '/drop']) {
      await window.page.load(`${origin}${address}`)
      await vi.waitFor(async () => {
        // The bitmap begins with blue, then green. The point lies inside the view, whose
        // background is `rgb(0,128,0)`, so 0 and 128 show that the view's picture covers the white
        // page below.
        const [blue, green] = (await window.page.capture({ x: 300, y: 200, width: 1, height: 1 })).bitmap()
        expect([blue, green]).toEqual([0, 128])
      })
    }
    await click(20, 20)
    await press('k', 'k')
    await vi.waitFor(async () => expect(await view.page.runScript('text.value')).toBe('k'))

    // The closing `0` makes the script end in a plain number and not in the function just
    // assigned.
    await view.page.runScript(`list.onchange = () => text.value = list.value; 0`)
    await click(220, 20)
    // The list opens a moment later.
    await vi.waitFor(async () => {
      await press('ArrowDown')
      await press('Enter')
      expect(await view.page.runScript('text.value')).toBe('two')
    })

    theme.source = 'dark'
    expect(await view.page.runScript(`matchMedia('(prefers-color-scheme: dark)').matches`)).toBe(true)
    // The theme belongs to the whole application, so it is put back for the tests that follow.
    theme.source = 'system'
  })

  // `scale` and `left` say how the emulated screen fits into 600 by 400. A telephone of 400 by 800
  // is halved to fit the height, is then 200 wide, and is centred with 200 free on its left. The
  // screen of 1200 by 600 is halved to fit the width and starts at the left edge. In both the
  // picture begins at the top.
  test.each([
    { screen: 'its own', size: undefined, scale: 1, left: 0 },
    { screen: 'a telephone', size: { width: 400, height: 800, mobile: true }, scale: 0.5, left: 200 },
    { screen: 'a large one', size: { width: 1200, height: 600, mobile: false }, scale: 0.5, left: 0 },
  ])('a click lands where the picture shows it, on $screen', async ({ size, scale, left }) => {
    const { debugger: tools } = view.page
    // The cases share one view, so a later one finds the debugger attached already.
    if (!tools.attached) await tools.attach()
    if (size) await tools.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1 })
    await view.page.load(`${origin}/buttons`)
    // A telephone shows a page that was not made for it as a whole.
    const drawn = scale * (await view.page.runScript<number>('visualViewport.scale'))
    await vi.waitFor(async () => {
      // 125, 225 is the middle of button 42: column 2 spans 100 to 150 and row 4 spans 200 to 250.
      await click(left + 125 * drawn, 225 * drawn)
      expect(await view.page.runScript('clicked.at(-1)')).toBe(42)
    })
    if (size) await tools.send('Emulation.clearDeviceMetricsOverride')
    // The page must be back at the view's own size, or the next case would start from the emulated
    // screen.
    await vi.waitFor(async () => expect(await view.page.runScript('[innerWidth, innerHeight]')).toEqual([600, 400]))
  })

  test('a page that opens for those it knows asks the user who they are, until it knows', async () => {
    const text = () => view.page.runScript('document.body.innerText')
    // What a page asks for by itself is no reason to ask anybody.
    expect(await view.page.runScript(`fetch('/private').then(({ status }) => status)`)).toBe(401)
    await view.page.load(`${origin}/private`)
    // The server sends its 401 with an empty body, so these words are not from it.
    expect(await text()).toBe('401 Unauthorized')
    // The wrong password comes first: the form has to appear again after a refusal, and only `k`
    // with `x` gets the document.
    for (const [password, answer] of [
      ['k', '401 Unauthorized'],
      ['x', 'text'],
    ] as const) {
      // Handing over the name and password reloads the page, so the listener has to be there
      // before Enter is pressed.
      const loaded = new Promise((resolve) => view.page.once('loadFinished', () => resolve(undefined)))
      await vi.waitFor(async () => {
        await click(300, 95)
        // The form is drawn in the window that owns the view, so the focus is looked for there and
        // not in the view's page.
        expect(await window.page.runScript('document.activeElement.role')).toBe('dialog')
      })
      for (const key of ['k', 'Tab', password, 'Enter']) await press(key, key)
      await loaded
      expect(await text()).toBe(answer)
    }
  })

  test('what its page asks and sends goes to its owner, and is refused when nobody listens', async () => {
    await view.page.load(`${origin}/buttons`)
    // `alert` returns nothing, which arrives as null in the list. The other two get what a user
    // who cancels would give.
    expect(await view.page.runScript(`[alert('a'), confirm('b'), prompt('c')]`)).toEqual([null, false, null])
    // The answer comes 10 ms after the event, so the page's `prompt` has to wait for it and can't
    // fall back to a refusal at once.
    const release = view.page.on('dialog', ({ message, suggestion, answer }: PageDialog) =>
      setTimeout(answer, 10, true, `${message} ${suggestion}`),
    )
    expect(await view.page.runScript(`prompt('Name', 'none')`)).toBe('Name none')
    release()

    const file = path.join(display.folder, 'saved.txt')
    const saved = new Promise((resolve, reject) =>
      view.page.once('download', ({ name, saveTo }) => {
        expect(name).toBe('report.txt')
        saveTo(file).then(resolve, reject)
      }),
    )
    // The server marks `/file` as an attachment, so this navigation becomes a download.
    await view.page.runScript(`location.href = '/file'; 0`)
    await saved
    expect(readFileSync(file, 'utf8')).toBe('text')
  })

  test('a page that saves one file after the other by itself is stopped, until its user does something there', async () => {
    const page = view.page as DesktopPage
    await page.load(`${origin}/buttons`)
    const ends: Promise<string>[] = []
    const release = page.on('download', ({ name, saveTo }) => {
      // A refused download becomes the word `failed`, so both outcomes can be compared in one list
      // and no rejection goes unhandled.
      const isSaved = saveTo(path.join(display.folder, name)).then(
        () => 'saved',
        () => 'failed',
      )
      ends.push(isSaved.then((end) => `${name} ${end}`))
    })
    // Waits until the download has been announced before it returns, which keeps `ends` in the
    // order of the calls.
    const save = async (name: string, options = {}) => {
      const link = `Object.assign(document.createElement('a'), { href: 'data:,x', download: '${name}' })`
      const before = ends.length
      await page.runScript(`${link}.click()`, options)
      await vi.waitFor(() => expect(ends).toHaveLength(before + 1))
    }
    // At this count one more download passes without the user: `last.txt` is saved and
    // `refused.txt` fails. `wanted.txt` is saved again because its script runs as a user's
    // gesture.
    page.downloads = 999
    for (const name of ['last.txt', 'refused.txt']) await save(name)
    await save('wanted.txt', { userGesture: true })
    expect(await Promise.all(ends)).toEqual(['last.txt saved', 'refused.txt failed', 'wanted.txt saved'])
    release()
  })

  test('a page opens one window whenever its user touches it, and none by itself', async () => {
    await view.page.load(`${origin}/buttons`)
    const opened: string[] = []
    const release = view.page.on('newWindow', ({ url }) => opened.push(url))
    // Each run tries nine times to open a window and then sends a form to a new one. The call at
    // the end runs it without any touch, and must open nothing.
    await view.page.runScript(`onclick = () => {
      for (let count = 0; count < 9; count += 1) open('/opened')
      const form = document.createElement('form')
      Object.assign(form, { action: '/sent', target: '_blank' })
      document.body.append(form)
      form.submit()
    }
    onclick()`)
    expect(opened).toEqual([])
    for (const touched of [1, 2]) {
      await click(20, 20)
      await vi.waitFor(() => expect(opened).toHaveLength(touched))
    }
    // One more round trip to the page gives windows opened late the time to be reported before the
    // exact list is compared.
    await view.page.runScript('0')
    expect(opened).toEqual([`${origin}/opened`, `${origin}/opened`])
    release()
  })

  test('files that the user drags here from another program arrive, and only the application learns where they lie', async () => {
    const file = path.join(display.folder, 'a file.txt')
    writeFileSync(file, 'content')
    const { native } = (await (window.page as DesktopPage).opened) as OpenedWindow
    const drop = async (x: number, y: number) => {
      const [left, top] = await window.page.runScript<number[]>('[screenX, screenY]')
      // The window's place on the screen and the place in the window are added, then doubled: with
      // the window at 0, 0, a drop at 150, 100 goes to 300, 200.
      await dragFiles(process.env.DISPLAY!, native!.id, [file], 2 * (left! + x), 2 * (top! + y))
    }
    await view.page.load(`${origin}/drop`)
    await drop(AREA.x + 50, AREA.y + 50)
    await vi.waitFor(async () =>
      expect(await view.page.runScript('dropped')).toEqual([['a file.txt', 'content', null]]),
    )

    // With the view hidden, a drop at the same place reaches the window's own page. That page has
    // the bridge, so it learns the path where the view's page got null.
    view.setVisible(false)
    await window.page.load(`${origin}/drop`)
    await drop(AREA.x + 50, AREA.y + 50)
    await vi.waitFor(async () =>
      expect(await window.page.runScript('dropped')).toEqual([['a file.txt', 'content', file]]),
    )
  })

  test('a page that was to be silent out of sight is heard only where it is seen', async () => {
    const quiet = createChildView({ partition: 'quiet', silentUnseen: true })
    window.addView(quiet)
    quiet.setBounds(AREA)
    await quiet.page.load(`${origin}/sound`)
    // The player has no source, so a failure to play is ignored, and the result is 0 so that
    // nothing waits for the promise.
    const play = `player.play().catch(() => undefined), 0`
    await quiet.page.runScript(play, { userGesture: true })
    const isMuted = () => quiet.page.runScript('player.muted')
    // This view has not been made visible yet, so it must be mute from the start.
    expect(await isMuted()).toBe(true)
    // The browser changes where the sound goes when it has the time.
    await vi.waitFor(async () => expect(await quiet.page.runScript('context.sinkId.type')).toBe('none'))
    // Both directions matter: sound comes on when the view is shown and goes off when it is hidden
    // again.
    for (const isSeen of [true, false]) {
      quiet.setVisible(isSeen)
      await vi.waitFor(async () => expect(await isMuted()).toBe(!isSeen))
    }
    quiet.page.close()
  })

  test('whoever drives a page hears when its user presses something there, and what it asks before it goes', async () => {
    // The test for dragged files left the view hidden, and nothing can be clicked in it like that.
    view.setVisible(true)
    await view.page.load(`${origin}/draft`)
    const touched = vi.fn()
    const dialogs: PageDialog[] = []
    const releases = [view.page.on('touched', touched), view.page.on('dialog', (dialog) => dialogs.push(dialog))]
    await press('Control')
    await click(20, 20)
    await press('a', 'a')
    await vi.waitFor(async () => expect(await view.page.runScript('text.value')).toBe('a'))
    // The mouse press and the letter count. Control alone does not, nor do the releases that
    // follow each press.
    expect(touched).toHaveBeenCalledTimes(2)
    // All that a screen reader has of the picture.
    const { nodes } = await window.page.debugger.send('Accessibility.getFullAXTree')
    const names = nodes.map((node: { name?: { value: string } }) => node.name?.value)
    expect(names).toContain('Draft – web page, F6 leaves it')
    // The first answer keeps the page, so the address stays `/draft`; the second lets it go to
    // `/form`. The load settles in both cases.
    for (const [at, leaves] of [false, true].entries()) {
      const loaded = view.page.load(`${origin}/form`)
      // Browsers raise this question only for a page that the user has interacted with, which the
      // click and the letter above have done.
      await vi.waitFor(() => expect(dialogs[at]?.type).toBe('beforeunload'))
      // While a box of the browser's own is open, the user can answer in no other window.
      const box = view.page.debugger.send('Page.handleJavaScriptDialog', { accept: false })
      await expect(box).rejects.toThrow('No dialog is showing')
      dialogs[at]!.answer(leaves)
      await loaded
      expect(view.page.url).toBe(`${origin}${leaves ? '/form' : '/draft'}`)
    }
    for (const release of releases) release()
    view.setVisible(false)
  })

  test('it rests out of sight, and goes with its window', async () => {
    const { session } = await (view.page as DesktopPage).opened
    // Whoever works with the page by the contract keeps it awake.
    const hidden = async () => (await session.send('Runtime.evaluate', { expression: 'document.hidden' })).result.value
    await vi.waitFor(async () => expect(await hidden()).toBe(true))
    // This has to stay in the last test, since the others need the window.
    window.destroy()
    await vi.waitFor(() => expect(view.page.destroyed).toBe(true))
  })
})

// ---- what the user does in the window, at a place of the view

async function click(x: number, y: number) {
  // Press and release share one point and a count of 1, which the browser needs to make a click of
  // them.
  const point = { x: AREA.x + x, y: AREA.y + y, button: 'left', clickCount: 1 }
  for (const type of ['mousePressed', 'mouseReleased'])
    await window.page.debugger.send('Input.dispatchMouseEvent', { type, ...point })
}

/**
 * Presses and releases a key in the window's page. With `text` the key also types; Enter types a
 * carriage return whatever is passed, and the release carries no text, so a letter is entered
 * once.
 */
async function press(key: string, text?: string) {
  const codes: Record<string, number> = { ArrowDown: 40, Enter: 13 }
  const details = { key, code: key, windowsVirtualKeyCode: codes[key], text: key === 'Enter' ? '\r' : text }
  await window.page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', ...details })
  await window.page.debugger.send('Input.dispatchKeyEvent', { type: 'keyUp', ...details, text: undefined })
}
