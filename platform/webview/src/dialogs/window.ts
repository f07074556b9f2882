import type { Window } from '../contract.ts'
import { LoadError } from '../page/net-errors.ts'
import { session } from '../session.ts'
import { allWindows, DesktopWindow } from '../window.ts'
import style from './dialog.css?inline'

const SCHEME = 'desktop-dialog'

export interface DialogPage {
  title: string
  html: string
  state: unknown
  width: number
  /** Without it the window is as high as its content. */
  height?: number
  /** Answers what the page asks for, beside its own answer. */
  serve?(request: URL): Promise<Response>
}

const open = new Map<string, (request: URL) => Response | Promise<Response>>()
let lastId = 0

/** Shows a page in a small window of its own until it answers. Closing the window answers nothing. */
export async function askInWindow(page: DialogPage, parent?: Window): Promise<string | undefined> {
  const dialogs = session('desktop-dialogs')
  if (!lastId)
    dialogs.handleScheme(SCHEME, ({ url }) => {
      const address = new URL(url)
      return open.get(address.host)?.(address) ?? new Response('', { status: 404 })
    })
  lastId += 1
  const id = `d${lastId}`
  const owner = parent instanceof DesktopWindow && !parent.destroyed ? parent : undefined
  const size = { width: page.width, height: page.height ?? 200, resizable: page.height !== undefined }
  // Without an owner it holds nothing up, but it must not get lost behind the window that the user looks at.
  const front = allWindows().find((one) => one instanceof DesktopWindow && one.focused) as DesktopWindow | undefined
  const place = { owner: owner ?? front }
  const window = new DesktopWindow({ title: page.title, ...size, page: { partition: 'desktop-dialogs' } }, place)
  const { promise: answer, resolve } = Promise.withResolvers<string | undefined>()
  const html = page.html
    .replace('/* dialog.css */', () => style)
    .replace('>"state"<', () => `>${JSON.stringify(page.state).replaceAll('<', '\\u003c')}<`)
  open.set(id, (request) => {
    if (request.pathname === '/') return new Response(html, { headers: { 'content-type': 'text/html; charset=utf-8' } })
    if (request.pathname !== '/answer') return page.serve?.(request) ?? new Response('', { status: 404 })
    resolve(request.searchParams.get('value') ?? undefined)
    return new Response('')
  })
  window.once('closed', () => resolve(undefined))
  const release = owner?.beginDialog()
  // The owner takes neither clicks nor keys now: whoever turns to it is led back to the question.
  const stopLeading = owner?.on('focus', () => window.visible && window.focus())
  try {
    await window.page.load(`${SCHEME}://${id}/`)
    if (page.height === undefined) {
      const height = await window.page.runScript<number>('document.documentElement.getBoundingClientRect().height')
      window.fitContent({ width: page.width, height: Math.ceil(height) })
    }
    window.show()
    return await answer
  } catch (error) {
    // Somebody closed it before its page had come.
    if (window.destroyed && error instanceof LoadError) return await answer
    throw error
  } finally {
    stopLeading?.()
    release?.()
    open.delete(id)
    window.destroy()
  }
}
