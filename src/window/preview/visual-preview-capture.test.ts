/*
 * Runs the capture against a real window, with a small server that plays both the host page and
 * the previewed site. Each test starts from a freshly loaded host, changes it by script where
 * needed, and compares the answer with the expected picture or refusal. The callback given to the
 * capture keeps the painted bitmap, so that pixels can be read without decoding the PNG.
 */
import type { Server } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Window } from 'desktop-webview'
import { createWindow, imageFromBitmap } from 'desktop-webview'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { startWebview } from '../../common/test-webview.ts'
import { createPreviewCapture } from './visual-preview-capture.ts'

startWebview()

/** What the host shows: the preview, moved and scaled, in a box that cuts it off. */
const host = (site: string) => `<style>
    body { margin: 0 } div { position: absolute }
    iframe { border: 0; width: 800px; height: 600px; transform: scale(.5); transform-origin: 0 0 }
  </style>
  <div id="box" style="left: 100px; top: 50px; width: 400px; height: 300px; overflow: hidden">
    <iframe class="kvrVisualEditorFrame" name="kvr-visual-editor" data-visual-capture-id="id" src="${site}/shown?x"></iframe>
  </div>
  <div id="over"></div>`
/**
 * A green page with a red box of 100 by 60 at 200, 200: the same rectangle that the well-formed
 * request selects.
 */
const site = `<body style="margin: 0; background: rgb(0, 200, 0)">
  <span style="position: absolute; left: 200px; top: 200px; width: 100px; height: 60px; background: rgb(200, 0, 0)"></span>`

let server: Server
let port: number
let window: Window
let picture: { bitmap: Buffer; width: number } | undefined
let capture: ReturnType<typeof createPreviewCapture>

beforeAll(async () => {
  server = createServer(({ url }, response) => {
    const { pathname, searchParams } = new URL(url!, 'http://host')
    // The root path gives the host page, with the site to preview taken from its query; any other
    // path gives the site.
    response.setHeader('content-type', 'text/html').end(pathname === '/' ? host(searchParams.get('site')!) : site)
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  port = (server.address() as AddressInfo).port
  window = createWindow({ width: 900, height: 700 })
  window.show()
  capture = createPreviewCapture(window.page, `http://127.0.0.1:${port}`, (bitmap, size) => {
    picture = { bitmap, ...size }
    return imageFromBitmap(bitmap, size)
  })
})
// Connections that are still open would keep the server from closing, so they are ended too.
afterAll(() => void server.close().closeAllConnections())
// Loading again undoes what the scripts of the test before did to the page.
beforeEach(() => open(`http://127.0.0.1:${port}`))

const open = (previewed: string) => window.page.load(`http://127.0.0.1:${port}/?site=${previewed}`)

const wellFormed = () => ({
  id: 'id',
  origin: `http://127.0.0.1:${port}`,
  route: '/shown',
  rect: { x: 200, y: 200, width: 100, height: 60 },
  masks: [{ x: 240, y: 190, width: 20, height: 40 }],
})
/**
 * The sender is the window's main frame unless a test passes another one.
 */
const ask = (request: unknown = wellFormed(), frame = window.page.mainFrame) =>
  capture({ page: window.page, frame }, request)

test.each(['127.0.0.1', 'localhost'])('the selection and what is around it, from a site at %s', async (name) => {
  const origin = `http://${name}:${port}`
  await open(origin)
  // At half scale, in a box at 100, 50, the selection lies at 200, 150 and measures 50 by 30. A
  // picture of 98 by 78 thus leaves 24 pixels on each side.
  expect(await ask({ ...wellFormed(), origin })).toEqual({
    ok: true,
    png: expect.stringMatching(/^data:image\/png;base64,iVBOR/),
    width: 98,
    height: 78,
  })
  const { bitmap, width } = picture!
  // Pixels are stored as blue, green, red, opacity; the first three are reversed to read as red,
  // green, blue.
  const colour = (x: number, y: number) => [...bitmap.subarray((y * width + x) * 4, (y * width + x) * 4 + 3)].reverse()
  const [green, red, grey, blue] = [
    [0, 200, 0],
    [200, 0, 0],
    [128, 128, 128],
    [49, 89, 214],
  ]
  // In the picture the selection spans 24 to 74 across and 24 to 54 down. The mask covers 44 to 54
  // and 19 to 39, so 48, 30 is grey, and the line two pixels wide takes in 23, 40.
  expect([colour(10, 10), colour(30, 40), colour(48, 30), colour(23, 40)]).toEqual([green, red, grey, blue])
})

test('only the page that is trusted gets a picture, of a site on this machine, one at a time', async () => {
  const refused = { ok: false, stage: 'authorization', pixels: 'not-captured' }
  expect(await ask(wellFormed(), window.page.mainFrame.children[0])).toEqual({ ...refused, code: 'SENDER_DENIED' })
  // Each change spoils one field of a request that is otherwise well-formed.
  for (const change of [
    { id: 'a b' },
    { origin: `http://127.0.0.1:${port}/` },
    { origin: 'http://example.com' },
    { origin: 'here' },
    { route: 'shown' },
    { rect: { x: 0, y: 0, width: 0, height: 9 } },
    { rect: { x: 40_000, y: 0, width: 9, height: 9 } },
    { masks: Array(257).fill(wellFormed().rect) },
  ])
    expect(await ask({ ...wellFormed(), ...change })).toEqual({ ...refused, code: 'INVALID_REQUEST' })
  // Well-formed, but not the route that the frame shows, so it fails at a later step than the ones
  // above.
  expect(await ask({ ...wellFormed(), route: '/other' })).toEqual({ ...refused, code: 'ROUTE_CHANGED' })
  // Not awaited: the call runs up to its first wait and is already marked busy when the second one
  // comes.
  const first = ask()
  expect(await ask()).toEqual({ ...refused, code: 'CAPTURE_BUSY' })
  expect(await first).toMatchObject({ ok: true })
  // Now the main frame itself has an origin other than the one the capture was created for.
  await window.page.load(`http://localhost:${port}/?site=http://127.0.0.1:${port}`)
  expect(await ask()).toEqual({ ...refused, code: 'SENDER_DENIED' })
})

/**
 * Covers 200 to 240 across and 140 to 180 down, which overlaps the selection on screen.
 */
const over = (style: string) => `over.style = 'left: 200px; top: 140px; width: 40px; height: 40px; ${style}'`

// Each row holds a name, a script that alters the host or the site, and the fields in which the
// refusal differs from the usual one. The scripts reach elements by their ids as globals. A box
// cut to 90px ends at 140, above the selection that starts at 150.
test.each([
  ['a message over it', `${over('')}; over.className = 'toast top'`, { occlusion: 'front:div.toast.top' }],
  ['a message that lets clicks through', over('pointer-events: none'), { occlusion: 'front:div' }],
  [
    'something that only a style draws',
    `${over('')}; over.dataset.shellOverlay = ''; document.head.append(Object.assign(document.createElement('style'), { innerText: '#over::before { content: "" }' }))`,
    { occlusion: 'pseudo:div' },
  ],
  ['a page around it that shines through', `box.style.opacity = .99`, { code: 'PREVIEW_HIDDEN' }],
  [
    'an open dialog',
    `document.body.append(document.createElement('dialog')); document.querySelector('dialog').showModal()`,
    { code: 'PREVIEW_UNAVAILABLE' },
  ],
  ['another capture', `frames[0].frameElement.dataset.visualCaptureId = 'other'`, { code: 'PREVIEW_UNAVAILABLE' }],
  ['a selection that is cut off', `box.style.height = '90px'`, { code: 'SELECTION_OFFSCREEN' }],
  ['a page that moves', `box.animate({ left: ['100px', '0px'] }, 60000); 0`, { code: 'HOST_ANIMATING' }],
  [
    'a page that changes meanwhile',
    `setInterval(() => (document.body.title += '.'), 1)`,
    { code: 'HOST_CHANGED', stage: 'validation', pixels: 'captured' },
  ],
  [
    'content that is closed to its editor',
    `frames[0].document.querySelector('span').attachShadow({ mode: 'closed' }); 0`,
    { code: 'PRIVATE_CONTENT_UNVERIFIED', stage: 'validation' },
  ],
])('no picture with %s', async (_name, state, refusal) => {
  await window.page.runScript(state)
  const usual = { ok: false, stage: 'geometry', code: 'PREVIEW_OCCLUDED', pixels: 'not-captured' }
  expect(await ask()).toEqual({ ...usual, ...refusal })
})

test('nothing is hidden by empty sheets and handles of the host, what it cuts off, and open shadows in the site', async () => {
  await window.page.runScript(
    `${over('')}; over.dataset.shellOverlay = ''; frames[0].document.querySelector('span').attachShadow({ mode: 'open' }); 0`,
  )
  const html = () => window.page.runScript('document.documentElement.outerHTML')
  const before = await html()
  expect(await ask()).toMatchObject({ ok: true })
  // A capture leaves the host's markup as it was and the debugger detached.
  expect([await html(), window.page.debugger.attached]).toEqual([before, false])
  await window.page.runScript(`delete over.dataset.shellOverlay; over.dataset.side = 'sidebar'`)
  expect(await ask()).toMatchObject({ occlusion: 'front:div' })
  await window.page.runScript(`over.className = 'kvr-frame-handle'`)
  expect(await ask()).toMatchObject({ ok: true })
  // The line of text is far wider than its box, which ends at 90, left of the selection. Only text
  // that escapes the box can cover anything.
  const longLine = `over.innerHTML = '<code>${'x'.repeat(99)}</code>'`
  await window.page.runScript(`${longLine}; over.style = 'left: 0; top: 150px; width: 90px; overflow: auto'`)
  expect(await ask()).toMatchObject({ ok: true })
  await window.page.runScript(`over.style.overflow = 'clip'`)
  expect(await ask()).toMatchObject({ ok: true })
  // The margin lets the text show up to 200px beyond the box, far enough to reach the selection.
  await window.page.runScript(`over.style.overflowClipMargin = '200px'`)
  expect(await ask()).toMatchObject({ occlusion: 'front:code' })
  // A fixed element is not cut off by the overflow of this parent, so the text lies over the
  // preview again.
  await window.page.runScript(`over.style.overflow = 'auto'; over.firstChild.style.position = 'fixed'`)
  expect(await ask()).toMatchObject({ occlusion: 'front:code' })
})
