/*
 * Checks in a real browser page what the two page observers send. The first test swaps the
 * document's content and expects one message for each change of surface, and none after pagehide.
 * The second raises errors and rejections by hand and compares everything told with a list.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { SurfaceEvidence } from '../interaction-contract.ts'
import { observePageErrors, observeRendererSurface } from './page-observers.ts'

afterEach(() => {
  document.body.innerHTML = ''
})

test('the page tells whenever something else is in sight', async () => {
  const send = vi.fn()
  const surfaces = () => send.mock.calls.map(([evidence]) => (evidence as { surface: string }).surface)
  // Clears the calls after each step, so the next one sees only what its own change caused.
  const shows = async (html: string, expected: string[]) => {
    document.body.innerHTML = html
    await vi.waitFor(() => expect(surfaces()).toEqual(expected))
    send.mockClear()
  }
  const workspace = '<div class="kvrDesktopFrame"><button>Work</button></div>'
  const signIn = '<div class="kvrVlqLogin"><input></div>'
  observeRendererSurface(send)
  await shows('<p>Loading</p>', ['empty'])
  await shows(workspace, ['workspace'])
  // The workspace is still in sight, but the sign-in takes precedence.
  await shows(workspace + signIn, ['login'])
  document.querySelector('.kvrVlqLogin')!.ariaBusy = 'true'
  // ariaBusy is reflected as an attribute, so it survives being written out and parsed again.
  await shows(document.body.innerHTML, ['empty'])
  await shows(`${workspace}<div hidden>${signIn}</div>`, ['workspace'])
  // The only control turns transparent, and a frame without a visible control counts as empty.
  document.querySelector('button')!.style.opacity = '0'
  await vi.waitFor(() => expect(surfaces()).toEqual(['empty']))

  // A change of visibility forgets the last surface, so the same one is sent again.
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(surfaces()).toEqual(['empty', 'empty']))
  dispatchEvent(new Event('pagehide'))
  document.body.innerHTML = workspace
  // Two frames give a check time to run, had one been scheduled.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  expect(surfaces()).toEqual(['empty', 'empty'])
})

test('uncaught errors are told of, where their stack is known with it', async () => {
  const told: SurfaceEvidence[] = []
  // As the page gets it.
  const observe = new Function(`return (${observePageErrors})`)() as typeof observePageErrors
  observe((evidence) => told.push(evidence))
  // The test runner would take them for its own.
  const stop = (event: Event) => event.preventDefault()
  addEventListener('error', stop)
  addEventListener('unhandledrejection', stop)
  // Message and stack are each one character over their limit, so the cut shows.
  const error = Object.assign(new Error('m'.repeat(1025)), { stack: 's'.repeat(8193) })
  const raise = (details: ErrorEventInit) => dispatchEvent(new ErrorEvent('error', { cancelable: true, ...details }))
  const reject = (reason: unknown) =>
    dispatchEvent(
      new PromiseRejectionEvent('unhandledrejection', { promise: Promise.resolve(), reason, cancelable: true }),
    )
  raise({ message: error.message, error })
  // Thrown text has no stack, so the place in the script stands in for it.
  raise({ message: 'thrown text', error: 'text', filename: 'page.js', lineno: 3, colno: 7 })
  reject(new Error('rejected'))
  // A rejection whose reason is not an Error is not told of.
  reject('text')
  const image = document.createElement('img')
  document.body.append(image)
  // The event bubbles up to the window, where its target, the image, keeps it from being told.
  image.dispatchEvent(new Event('error', { bubbles: true }))
  expect(told).toEqual([
    { event: 'error', message: 'm'.repeat(1024), stack: 's'.repeat(8192) },
    { event: 'error', message: 'thrown text', stack: 'page.js:3:7' },
    { event: 'error', message: 'rejected', stack: expect.stringContaining('page-observers.page.test') },
  ])
})
