/*
 * Drives a page in a running browser against a small local HTTP server and checks what the runtime
 * promises about loads, the bridge, navigation, input, zoom and sessions. The tests share one
 * server, one window and one page and run in order, so some work on the document or the channel
 * handlers that an earlier one left behind. What happens inside the page is read through
 * runScript, and what the main process learns comes by events, channels and session callbacks. An
 * event has to be awaited from before the action that causes it, which is why promises are often
 * taken first and awaited later.
 */
import { once } from 'node:events'
import { mkdtempSync, openAsBlob, rmSync, writeFileSync } from 'node:fs'
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { MessageSender, Navigation, Page, PageEvents, RequestOutcome, Window } from '../index.ts'
import { app, channels, createWindow, session } from '../index.ts'
import { endBrowsers } from '../runtime.ts'

/**
 * Holds the user data, the bridge script and the files that tests hand to pages, so removing it at
 * the end clears them together.
 */
const folder = mkdtempSync(path.join(tmpdir(), 'webview-page-'))
let server: Server
let origin: string
let window: Window
let page: Page

/**
 * Exposes a chosen part of desktopBridge to the page as `desktop`. The first function given to
 * runInPage runs among the page's own scripts, where it hears uncaught errors, and what it tells
 * reaches the second, which sends it on to the "error" channel.
 */
const BRIDGE = `
const { call, send, listen, expose, runInPage, pathsForFiles, findPaths } = desktopBridge
expose('desktop', { call, listen, tell: send, paths: pathsForFiles, findPaths, twice: (run) => run(2) * 2 })
runInPage((tell) => addEventListener('error', (event) => tell(event.message, event.error.stack)), (...error) => send('error', ...error))
`

const DOCUMENTS: Record<string, string> = {
  '/': '<title>Home</title><input type="file"><a target="_blank" href="https://example.com/out">out</a>',
  '/frames':
    '<iframe name="same" src="/inner"></iframe><iframe name="other" src="http://localhost:PORT/inner"></iframe>',
  '/inner': '<a id="on" href="/next">next</a>',
  '/around': '<input id="own"><iframe src="http://localhost:PORT/rude"></iframe>',
  '/rude': `<input id="field"><script>
    onbeforeprint = () => parent.postMessage('prints', '*')
    onmessage = () => {
      field.focus()
      print()
      parent.postMessage('done', '*')
    }
    onclick = () => {
      const { contentWindow: part } = document.body.appendChild(document.createElement('iframe'))
      part.onbeforeprint = () => parent.postMessage('prints a part', '*')
      part.print()
    }</script>`,
  '/next': 'next',
  '/slow': '<img src="/never">',
  '/endless': '<title>Endless</title>',
}

beforeAll(async () => {
  server = createServer((request, response) => {
    // A plain string pattern replaces its first match only, so a document can name PORT once. The
    // lookup takes the path with its query, so a known path with a query added gets 404.
    const text = DOCUMENTS[request.url!]?.replace('PORT', String((server.address() as AddressInfo).port))
    // For /never this sends nothing yet: Node holds the head back until the first part of the body
    // or the end of the answer.
    response.writeHead(text === undefined ? 404 : 200, { 'content-type': 'text/html' })
    // The written part reaches the browser, so the page moves on to this document, but without an
    // end its load does not finish.
    if (request.url === '/endless') response.write(text)
    // An answer that never comes, for loads that something overtakes.
    else if (request.url !== '/never') response.end(text)
  })
  // Port 0 lets the system choose a free one, so the origin can be put together only after the
  // server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  app.setPath('userData', folder)
  app.on('windowsClosed', () => undefined)
  const script = path.join(folder, 'bridge.js')
  writeFileSync(script, BRIDGE)
  // The bridge is meant for this one origin. Tests load the same server as localhost to see a page
  // without it.
  window = createWindow({ title: 'Test', page: { bridge: { script, origin } } })
  page = window.page
})

afterAll(async () => {
  // The browsers end first, because they still use the folder and the server.
  await endBrowsers()
  // Answers to /never and /endless are still open, and close() alone would leave their connections
  // standing.
  server.closeAllConnections()
  server.close()
  // Files of a process that has just ended can stay busy for a moment, hence the retries.
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/**
 * Resolves with the details of the next such event. Call it before the action that causes the
 * event: an earlier one is not remembered, and the test would wait until it times out.
 */
function next<Name extends keyof PageEvents>(event: Name): Promise<PageEvents[Name]> {
  return new Promise((resolve) => page.once(event, resolve))
}

test('a page that is still loading no longer has the title of the one before', async () => {
  await page.load(`${origin}/`)
  // The title comes in a message from the page, which may arrive after the load has ended.
  await vi.waitFor(() => expect(page.title).toBe('Home'))
  const arrived = next('navigated')
  // This load stays open until the next test's load overtakes it, so it is not awaited here.
  void page.load(`${origin}/endless`).catch(() => undefined)
  await arrived
  expect(page.title).toBe('')
})

test('a page can fill its history with long addresses only now and then', async () => {
  await page.load(`${origin}/`)
  // Tries forty entries with addresses of a million characters each, and answers by how many the
  // history grew. A refused entry has to be dropped silently: an exception from pushState would
  // make runScript reject instead.
  const kept = await page.runScript<number>(`{
    const before = history.length
    for (let index = 0; index < 40; index += 1) history.pushState(0, '', '?' + index + 'a'.repeat(1e6))
    history.length - before
  }`)
  expect(kept).toBeGreaterThan(0)
  expect(kept).toBeLessThan(10)
})

test('what a site has stored for a port does not answer for the application that gets the port', async () => {
  // The body of each answer but the worker's. Changing it later lets the same port speak for
  // somebody else.
  let owner = 'a site'
  const WORKER = `onfetch = (event) => event.respondWith(new Response('a worker of the site'))`
  const shared = createServer(({ url }, response) => {
    const isWorker = url === '/worker.js'
    const type = isWorker ? 'text/javascript' : 'text/html'
    // Only /kept may be cached; the document and the worker script come from the server each time
    // unless something else answers for them.
    response.writeHead(200, { 'content-type': type, 'cache-control': url === '/kept' ? 'max-age=9999' : 'no-store' })
    response.end(isWorker ? WORKER : owner)
  }).listen(0, '127.0.0.1')
  await once(shared, 'listening')
  const address = `http://127.0.0.1:${(shared.address() as AddressInfo).port}`
  const site = createWindow()
  await site.page.load(address)
  // Leaves two things behind for this port: a cached answer for /kept and a service worker that
  // answers each request with its own text. Waiting for `ready` makes sure that the worker is
  // active before the owner changes.
  const store = `fetch('/kept').then(() => navigator.serviceWorker.register('/worker.js'))
    .then(() => navigator.serviceWorker.ready).then(() => 'stored')`
  expect(await site.page.runScript(store)).toBe('stored')

  owner = 'the application'
  // The same address as before, but now it is the one that a bridge is given to, which makes it
  // the application's.
  const own = createWindow({ page: { bridge: { script: path.join(folder, 'bridge.js'), origin: address } } })
  await own.page.load(address)
  const seen = `fetch('/kept').then((kept) => kept.text()).then((kept) => [document.body.innerText, kept])`
  // The first value would be the worker's text if the worker had answered for the document, and
  // the second "a site" if the cache had answered for /kept.
  expect(await own.page.runScript(seen)).toEqual([owner, owner])
  // This `page` hides the shared one, which stays open for the tests that follow.
  for (const { page } of [site, own]) page.close()
  shared.closeAllConnections()
  shared.close()
})

test('the bridge script carries values, functions, bytes and failures between the page and the main process', async () => {
  const senders: MessageSender[] = []
  // Stays registered, and the test of large bytes calls it again.
  channels.handle('echo', (sender, ...values) => {
    senders.push(sender)
    return values
  })
  channels.handle('refuse', () => {
    throw new Error('Not today')
  })
  await page.load(`${origin}/`)
  // JSON would turn undefined and NaN into null and the bytes into a plain object, so these values
  // show that the bridge carries more than JSON does.
  expect(
    await page.runScript(`desktop.call('echo', undefined, NaN, { $: 1 }, new Uint8Array([1, 255])).then((values) =>
      [values[0] === undefined, Number.isNaN(values[1]), values[2].$, values[3] instanceof Uint8Array && values[3][1]])`),
  ).toEqual([true, true, 1, 255])
  // Matching an array also compares its length, so exactly one call may have arrived.
  expect(senders).toMatchObject([{ page, frame: { isMain: true, url: `${origin}/` } }])
  expect(await page.runScript(`desktop.call('refuse').catch((error) => error.message)`)).toBe('Not today')
  // The function belongs to the page and is called by the bridge script: run(2) gives 3, and
  // doubled that is 6.
  expect(await page.runScript('desktop.twice((number) => number + 1)')).toBe(6)

  // Assigned without a declaration, `heard` and `stop` become globals that later scripts can
  // reach. The closing 0 gives runScript a plain value to return.
  await page.runScript(`heard = []; stop = desktop.listen('news', (...news) => heard.push(news)); 0`)
  page.send('news', 'one', [2])
  await page.runScript('stop(); 0')
  page.send('news', 'late')
  expect(await page.runScript('heard')).toEqual([['one', [2]]])

  const error = new Promise<unknown[]>((resolve) => channels.on('error', (_sender, ...values) => resolve(values)))
  // Thrown from a timer, the error is uncaught and reaches the window's error event; thrown
  // directly, it would reject runScript. The function has a name so that the stack can be
  // recognised.
  await page.runScript(`setTimeout(function stumble() { throw new Error('Ouch') }); 0`)
  expect(await error).toEqual([expect.stringContaining('Ouch'), expect.stringContaining('at stumble')])
})

test('what is too large for the browser is refused and does no harm', async () => {
  // The script is a string literal of 100 MiB. The next line shows that the connection to the page
  // still works after the refusal.
  await expect(page.runScript(`'${'x'.repeat(100 * 1024 * 1024)}'`)).rejects.toThrow('too large')
  expect(await page.runScript('1')).toBe(1)
})

test('large bytes arrive whole and in order, and are read only as fast as the other side takes them', async () => {
  const file = path.join(folder, 'large')
  // 7,340,037 bytes, an odd number, so pieces of an even size leave a shorter one at the end.
  const size = 7 * 1024 * 1024 + 5
  writeFileSync(file, new Uint8Array(size).fill(7))
  channels.handle('large', () => openAsBlob(file))
  // The bytes go to the page and come back twice, as an array and as a blob with "x" added. That
  // blob is one byte longer and ends with 120, the code of "x".
  expect(
    await page.runScript(`desktop.call('large').then((bytes) => desktop.call('echo', bytes, new Blob([bytes, 'x'])))
      .then(([bytes, more]) => [bytes.length, bytes.at(-1), more.length, more.at(-1)])`),
  ).toEqual([size, 7, size + 1, 120])

  const heard: number[] = []
  channels.on('size', (_sender, bytes) => heard.push(bytes.length))
  // The large message goes first and has to arrive first, although the small ones would be
  // quicker. The empty one must arrive too.
  await page.runScript(`for (const size of [${size}, 5, 0]) desktop.tell('size', new Uint8Array(size)); 0`)
  await vi.waitFor(() => expect(heard).toEqual([size, 5, 0]))
  await page.runScript(`sizes = []; desktop.listen('size', (bytes) => sizes.push(bytes.length)); 0`)
  for (const length of [size, 5, 0]) page.send('size', new Uint8Array(length))
  await vi.waitFor(async () => expect(await page.runScript('sizes')).toEqual([size, 5, 0]))

  // The blob reads its file only when its bytes are wanted. With the file deleted before that, the
  // handler succeeds and the transfer fails, and the page has to hear of it as a rejection.
  channels.handle('gone', async () => {
    const blob = await openAsBlob(file)
    rmSync(file)
    return blob
  })
  expect(await page.runScript(`desktop.call('gone').catch((error) => error.message)`)).toMatch(/could not be read/i)
})

test('a page learns the path of a file that the user chose, and of no other', async () => {
  const file = path.join(folder, 'chosen file.txt')
  writeFileSync(file, 'x')
  // A page's script cannot put a file from the disk into an input, so the protocol does here what
  // a user would do in the file dialog.
  await page.debugger.attach()
  const { root } = await page.debugger.send('DOM.getDocument')
  const { nodeId } = await page.debugger.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' })
  await page.debugger.send('DOM.setFileInputFiles', { nodeId, files: [file] })
  page.debugger.detach()
  // A file made by script, the chosen one and something that is no file: the answers keep this
  // order, with "" where there is no path.
  const files = `[new File(['x'], 'made.txt'), document.querySelector('input').files[0], 1]`
  for (const find of ['findPaths', 'paths'])
    expect(await page.runScript(`desktop.${find}(${files})`)).toEqual(['', file, ''])
  // A script that imitates the bridge.
  const imitation = `function pathsForFiles(files) { let answer = []; const key = 'guessed'; debugger; return answer }`
  // The function has the bridge function's name and stops for the debugger as well, but its array
  // must come back empty.
  expect(await page.runScript(`(${imitation})([document.querySelector('input').files[0]])`)).toEqual([])
})

test('only the main frame of the trusted address has the bridge, and no more of it than what was exposed', async () => {
  await page.load(`${origin}/frames`)
  // The first frame shares the page's origin, so the page can look into it and see that the bridge
  // is missing there.
  expect(await page.runScript('[typeof desktop, typeof frames[0].desktop]')).toEqual(['object', 'undefined'])
  await page.load(`${origin.replace('127.0.0.1', 'localhost')}/`)
  expect(await page.runScript('typeof desktop')).toBe('undefined')

  await page.load(`${origin}/`)
  const reached: string[] = []
  for (const channel of ['meant', 'forged']) channels.on(channel, () => reached.push(channel))
  // Overhears how the two worlds speak to each other, then speaks like that itself.
  await page.runScript(`{
    const { dispatchEvent } = window
    let link
    window.dispatchEvent = (event) => dispatchEvent.call(window, link = event)
    desktop.tell('meant')
    const forge = (call, value) => new CustomEvent(link.type, { detail: { call, values: [{ kind: 'value', value }] } })
    dispatchEvent(forge('run', '() => desktopBridge.send("forged")'))
    desktop.tell('meant')
  }`)
  // The second "meant" is sent after the forged call. Had that call worked, "forged" would stand
  // in the list and this comparison would never hold.
  await vi.waitFor(() => expect(reached).toEqual(['meant', 'meant']))
})

test('navigations of every frame are announced and can be stopped, and no page opens a window', async () => {
  await page.load(`${origin}/frames`)
  const asked: Pick<Navigation, 'url' | 'mainFrame'>[] = []
  // Cancels each navigation after noting it, so the page should still show the same documents at
  // the end.
  const release = page.on('willNavigate', (event) => {
    asked.push({ url: event.url, mainFrame: event.mainFrame })
    event.cancel()
  })
  // Runs a script that tries to navigate and answers the name of the frame that the announcement
  // is about.
  const follow = async (script: string) => {
    const announced = next('willNavigate')
    await page.runScript(`${script}; 0`)
    return (await announced).frame.name
  }
  const elsewhere = origin.replace('127.0.0.1', 'localhost')
  await follow(`location.href = '${elsewhere}/next'`)
  await follow(`location.href = 'kvr-recovery://quit'`)
  expect(await follow(`frames[0].document.getElementById('on').click()`)).toBe('same')
  // The main frame's script sets the address, but the announcement names the frame that would
  // move. A page may set the location of a foreign frame, though not read it.
  expect(await follow(`frames[1].location.href = '${elsewhere}/next'`)).toBe('other')
  expect(asked).toEqual([
    { url: `${elsewhere}/next`, mainFrame: true },
    { url: 'kvr-recovery://quit', mainFrame: true },
    { url: `${origin}/next`, mainFrame: false },
    { url: `${elsewhere}/next`, mainFrame: false },
  ])
  expect(page.url).toBe(`${origin}/frames`)
  expect(page.mainFrame.children.map(({ name, url }) => [name, url])).toEqual([
    ['same', `${origin}/inner`],
    ['other', `${elsewhere}/inner`],
  ])
  // Left in place, the listener would go on cancelling navigations in the tests that follow.
  release()

  await page.load(`${origin}/`)
  for (const script of [`document.querySelector('a').click()`, `window.open('https://example.com/out')`]) {
    const wanted = next('newWindow')
    // The gesture counts as a touch. Without one, wantsWindow drops a request that comes less than
    // 5000 ms after the last, and the second round would wait in vain.
    await page.runScript(`${script}; 0`, { userGesture: true })
    expect(await wanted).toEqual({ url: 'https://example.com/out' })
  }
})

test('a site inside a page neither takes the keyboard nor prints by itself, but for its user', async () => {
  await page.load(`${origin}/around`)
  // The message makes the frame focus its field, print and then report "done". A print that went
  // ahead would add "prints" before that, and a stolen focus would make the iframe the active
  // element, which has no id.
  const heard = await page.runScript(`new Promise((resolve) => {
    const heard = []
    onmessage = ({ data }) => {
      heard.push(data)
      if (data === 'done') resolve([...heard, document.activeElement.id])
    }
    own.focus()
    frames[0].postMessage('go on', '*')
  })`)
  expect(heard).toEqual(['done', 'own'])

  // Replaces the listener of the first part, so that messages after a click are gathered apart.
  await page.runScript('printed = []; onmessage = ({ data }) => printed.push(data); 0')
  await page.debugger.attach()
  // A click finds a site of its own only once that is drawn.
  await vi.waitFor(async () => {
    // A press and a release make one click. The point has to lie inside the frame, whose script
    // prints from a new part of its own when clicked.
    for (const type of ['mousePressed', 'mouseReleased']) {
      const press = { type, x: 300, y: 100, button: 'left', clickCount: 1 }
      await page.debugger.send('Input.dispatchMouseEvent', press)
    }
    // The whole click is repeated until its message arrives, so there may be several such
    // messages, and one is enough.
    expect(await page.runScript('printed')).toContain('prints a part')
  })
  page.debugger.detach()
})

test('a page uses the keys of a browser before they are kept from the browser', async () => {
  await page.load(`${origin}/next`)
  // Both presses carry the same key code, but the second has the letter that a Russian layout puts
  // on that key. The first two answers tell that each event was prevented in the end, the last two
  // that the page's own listener still saw it unprevented.
  expect(
    await page.runScript(`{
      const press = (key) => {
        const details = { key, keyCode: 78, ctrlKey: true, bubbles: true, cancelable: true }
        const event = new KeyboardEvent('keydown', details)
        document.body.dispatchEvent(event)
        return event.defaultPrevented
      }
      const seen = []
      addEventListener('keydown', (event) => seen.push(event.defaultPrevented))
      ;[press('n'), press('т'), ...seen]
    }`),
  ).toEqual([true, true, false, false])
})

test('the page knows its zoom, which the browser keeps for every host', async () => {
  await page.load(`${origin}/next`)
  page.zoomLevel = 2
  // Level 2 is factor 1.25, which the page sees as its pixel ratio on a screen whose own ratio is
  // 1. The setter does not wait for the browser, so the check is repeated.
  await vi.waitFor(async () => expect(await page.runScript('devicePixelRatio')).toBe(1.25))
  await page.load(`${origin.replace('127.0.0.1', 'localhost')}/next`)
  // No waiting is needed here, because a load resolves only after the zoom of the new document has
  // been read.
  expect(page.zoomFactor).toBe(1)
  await page.load(`${origin}/next`)
  expect(page.zoomFactor).toBe(1.25)
  // The browser remembers the zoom for this host, so it is put back for later tests.
  page.zoomLevel = 0
  await vi.waitFor(async () => expect(await page.runScript('devicePixelRatio')).toBe(1))
})

test('loads end with the page, or with the number of what went wrong', async () => {
  // Listening and closing again yields a port where nobody answers, so that a connection to it is
  // refused.
  const unused = createServer().listen(0, '127.0.0.1')
  await once(unused, 'listening')
  const { port } = unused.address() as AddressInfo
  await new Promise((resolve) => unused.close(resolve))
  const failed = next('loadFailed')
  await expect(page.load(`http://127.0.0.1:${port}/`)).rejects.toMatchObject({ code: -102 })
  expect(await failed).toMatchObject({ code: -102, description: 'ERR_CONNECTION_REFUSED', mainFrame: true })

  const overtaken = page.load(`${origin}/never`)
  // Makes sure that the first load is under way before the second overtakes it.
  await next('navigationStarted')
  await page.load(`${origin}/next`)
  // Resolves, although its document never came: the browser reports it as aborted, and #navigate
  // does not throw for that.
  await overtaken
  expect(page.url).toBe(`${origin}/next`)

  await page.load(`${origin}/`)
  expect([page.canGoBack, page.canGoForward]).toEqual([true, false])
  page.back()
  // Set by back() itself, before the browser has answered.
  expect(page.loading).toBe(true)
  // Emitted after the history has been read again, so canGoForward is already up to date.
  await next('navigated')
  expect([page.url, page.canGoForward]).toEqual([`${origin}/next`, true])

  const gone = next('rendererGone')
  // The document arrives, but its image never does, so the load is still open when the page
  // crashes.
  const lost = page.load(`${origin}/slow`)
  await next('navigated')
  await page.debugger.attach()
  // This promise never settles by itself, so just the crash can end the script.
  const unanswered = page.runScript('new Promise(() => {})')
  page.debugger.send('Page.crash').catch(() => undefined)
  await expect(unanswered).rejects.toThrow('The page has gone')
  // The load is rejected through the rendererGone event with the ERR_FAILED error that load()
  // prepared.
  await expect(lost).rejects.toMatchObject({ code: -2 })
  expect(await gone).toMatchObject({ reason: 'crashed' })
  page.debugger.detach()
})

test('a session serves private addresses, observes requests, keeps cookies and decides what is allowed', async () => {
  const storage = session()
  const outcomes: unknown[] = []
  // Notes the path without the origin, and the error in place of the status where there is none.
  const note = ({ type, url, status, error }: RequestOutcome) =>
    outcomes.push([type, url.slice(origin.length), status ?? error])
  const failed = new Promise((resolve) => storage.onFailed([`${origin}/`], (outcome) => resolve(note(outcome))))
  const releases = [
    storage.onCompleted([`${origin}/`], note),
    storage.decidePermissions(({ permission, mediaTypes }) => permission === 'media' && mediaTypes[0] === 'audio'),
  ]
  await page.load(`${origin}/`)
  // An answer of 404 still counts as completed. The second request is given up after 50 ms and is
  // the one that fails.
  await page.runScript(
    `fetch('/missing').then((answer) => answer.text()).then(() => fetch('/never', { signal: AbortSignal.timeout(50) })).catch(() => 0)`,
  )
  await failed
  // The browser may ask for more by itself, such as an icon, so other outcomes are allowed beside
  // these.
  expect(outcomes).toEqual(
    expect.arrayContaining([
      ['document', '/', 200],
      ['fetch', '/missing', 404],
      ['fetch', '/never', 'net::ERR_ABORTED'],
    ]),
  )
  const state = (name: string) =>
    page.runScript(`navigator.permissions.query({ name: '${name}' }).then((found) => found.state)`)
  expect([await state('microphone'), await state('camera')]).toEqual(['granted', 'denied'])
  for (const release of releases) release()

  const cookie = { url: origin, name: 'token', value: 'a%20b', path: '/', httpOnly: true }
  await storage.setCookie(cookie)
  // Browsers refuse a cookie with sameSite "none" that is not also secure, and the refusal has to
  // reach the caller.
  await expect(storage.setCookie({ ...cookie, name: 'other', sameSite: 'none' })).rejects.toThrow('did not store')
  await storage.removeCookie(origin, 'token')
  // Removing a cookie that is no longer there is no error.
  await storage.removeCookie(origin, 'token')

  const served: string[] = []
  storage.handleScheme('kvr-native', ({ url }) => {
    if (!url.endsWith('.ico')) served.push(url)
    const script = url.endsWith('.js')
    const type = script ? 'text/javascript' : 'text/html'
    // The document names its script by a relative address, so `ran` is set only if that request
    // reaches this handler too.
    return new Response(script ? 'ran = 1' : `<p>${url}<script src="own.js"></script>`, {
      headers: { 'content-type': type },
    })
  })
  await page.load('kvr-native://ui/page.html?state=1')
  expect(await page.runScript('[document.body.innerText, isSecureContext, ran]')).toEqual([
    'kvr-native://ui/page.html?state=1',
    true,
    1,
  ])
  const reloaded = next('loadFinished')
  // The timer lets the script answer before its document goes away.
  await page.runScript('setTimeout(() => location.reload()); 0')
  await reloaded
  // Takes the addresses out and leaves the list empty for the next check. There are four: the
  // document and its script, each for the load and for the reload.
  const own = served.splice(0)
  await page.load(`${origin}/`)
  // Both outcomes resolve, so the script waits for each element whether it loads or fails. The
  // handler must hear of neither request.
  await page.runScript(`Promise.all([['script', 'own.js'], ['iframe', 'page.html']].map(([kind, name]) => {
    const element = document.createElement(kind)
    element.src = 'https://ui.kvr-native.scheme.invalid/' + name
    return new Promise((resolve) => {
      element.onload = element.onerror = resolve
      document.body.append(element)
    })
  })).then(() => 0)`)
  expect([own.length, served]).toEqual([4, []])
  storage.removeSchemeHandler('kvr-native')
  // The message of a LoadError begins with its description, which is what this text matches.
  await expect(page.load('kvr-native://ui/page.html')).rejects.toThrow('ERR_ADDRESS_UNREACHABLE')
})
