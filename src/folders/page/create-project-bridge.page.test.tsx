/*
 * Drives the dialog for new projects in a browser through the global that the bridge publishes,
 * with stubs for the folder picker, the folder check and the commit. A test installs a bridge with
 * start, calls open and keeps the pending promise while it works the dialog. That promise then
 * gives the committed workspace, or undefined when the dialog went away without one. Clean-up is
 * tied to the end of the test, so a failed one doesn't leave its bridge to the next.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { installDesktopCreateProjectBridge } from './create-project-bridge.tsx'

const pickDirectory = vi.fn()
const validateDirectory = vi.fn()
const commit = vi.fn()

// The stubs are shared by the tests. mockReset also drops answers queued with the Once variants,
// so a test that stops halfway can't pass them on.
beforeEach(() => {
  pickDirectory.mockReset().mockResolvedValue({ path: '/work/site', name: 'site' })
  validateDirectory.mockReset().mockResolvedValue(true)
  commit.mockReset().mockResolvedValue({ workspaceId: 'made' })
})

/** A page with a button that asks for a project. */
function start() {
  // One message is translated and the rest pass through, so the Chinese text in an alert proves
  // that the failure went through translate.
  const uninstall = installDesktopCreateProjectBridge((said) => (said === 'The disk is full.' ? '磁盘已满。' : said), {
    pickDirectory,
    validateDirectory,
  })
  const behind = document.body.appendChild(document.createElement('button'))
  behind.textContent = 'Behind'
  behind.focus()
  // A test that has uninstalled by hand gets a second call here, so uninstalling twice must do no
  // harm.
  onTestFinished(() => {
    uninstall()
    behind.remove()
  })
  const request = new AbortController()
  // The global is read at each call, so this reaches whichever bridge is published at that moment.
  const open = () => globalThis.__KVR_DESKTOP_CREATE_PROJECT__!.open({ signal: request.signal, commit })
  return { uninstall, behind, request, open }
}

const dialog = page.getByRole('dialog', { name: '创建项目' })
const name = page.getByRole('textbox', { name: '项目名称' })
/**
 * Matches the button before and after a choice, when its text holds a path such as /work/site.
 */
const source = page.getByRole('button', { name: /文件夹|work/ })
const create = page.getByRole('button', { name: '创建项目' })
const alert = page.getByRole('alert')

test('a project is made by the keyboard alone, and again after a failure', async () => {
  const { open, behind } = start()
  const made = open()
  await expect.element(name).toHaveFocus()
  expect(behind.inert).toBe(true)
  // The first call is still open, so this one gets undefined at once instead of a second dialog.
  expect(await open()).toBeUndefined()
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(source).toHaveFocus()
  await expect.element(name).toHaveValue('site')
  // A name that came with a folder goes with it; one that was typed stays.
  pickDirectory.mockResolvedValue({ path: '/work/other', name: 'other' })
  await userEvent.keyboard('{Enter}')
  await expect.element(name).toHaveValue('other')
  await name.fill(' Mine ')
  // The picker answers with the name "other" again, yet the typed name must survive, spaces
  // included.
  await source.click()
  await expect.element(source).toHaveFocus()
  await expect.element(name).toHaveValue(' Mine ')

  // Rejects once; the next commit falls back to the answer from beforeEach.
  commit.mockRejectedValueOnce(new Error('The disk is full.'))
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  await expect.element(alert).toHaveTextContent('磁盘已满。')
  await expect.element(create).toHaveFocus()
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  expect(await made).toEqual({ workspaceId: 'made' })
  // The failed and the successful commit get the same values: the folder picked last, and " Mine "
  // trimmed to "Mine".
  expect(commit.mock.calls).toEqual(Array(2).fill([{ path: '/work/other', title: 'Mine' }]))
  await vi.waitFor(() => expect(document.activeElement).toBe(behind))
  expect(behind.inert).toBe(false)
})

test('nothing closes it while it works, and what comes after it has closed is dropped', async () => {
  const { open, request } = start()
  // Stays pending until the test resolves it, which keeps the dialog busy in between.
  const picked = Promise.withResolvers<object>()
  pickDirectory.mockReturnValueOnce(picked.promise)
  const answer = open()
  await source.click()
  await expect.element(page.getByRole('status')).toHaveTextContent('正在打开系统文件夹选择器…')
  await expect.element(dialog).toHaveFocus()
  await userEvent.keyboard('{Escape}{Tab}')
  document.querySelector<HTMLElement>('.kvrDesktopProjectOverlay')!.click()
  await expect.element(dialog).toHaveFocus()
  // The caller's signal still ends the call, where Escape and the click on the overlay did not.
  request.abort()
  expect(await answer).toBeUndefined()
  await expect.element(dialog).not.toBeInTheDocument()
  picked.resolve({ path: '/work/site', name: 'site' })
  // Handlers attached to the promise earlier run before this goes on, so the late answer has had
  // its turn when the validator is checked.
  await picked.promise
  expect(validateDirectory).not.toHaveBeenCalled()
  // No dialog is open any more; this refusal comes from the signal, which stays aborted.
  expect(await open()).toBeUndefined()
})

test.each<[string, () => unknown]>([
  ['Escape', () => userEvent.keyboard('{Escape}')],
  ['its close control', () => page.getByRole('button', { name: '关闭' }).click()],
  ['a click beside it', () => document.querySelector<HTMLElement>('.kvrDesktopProjectOverlay')!.click()],
])('%s closes it, unless that was meant for the name', async (_, close) => {
  const { open } = start()
  const answer = open()
  await name.fill('x')
  const field = name.element()
  // Escape that takes back a composition, and a selection that ends outside.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true }))
  // After a press inside the field, the next click on the overlay must not close the dialog. In
  // the last row close repeats that click without a new press, and then it must.
  field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  document.querySelector<HTMLElement>('.kvrDesktopProjectOverlay')!.click()
  await expect.element(name).toHaveValue('x')
  await close()
  expect(await answer).toBeUndefined()
})

test('folders are dropped on it, and the page behind never sees them', async () => {
  const { open } = start()
  // Gives a dropped file called "one" the path /work/one.
  vi.stubGlobal('__KVR_DESKTOP_FILE_PATH__', { getPathForFile: ({ name }: File) => `/work/${name}` })
  const seen = vi.fn()
  for (const type of ['dragenter', 'dragover', 'drop']) window.addEventListener(type, seen)
  onTestFinished(() => {
    for (const type of ['dragenter', 'dragover', 'drop']) window.removeEventListener(type, seen)
    vi.unstubAllGlobals()
  })
  const answer = open()
  await expect.element(dialog).toBeVisible()
  const drag = (target: Element, type: string, ...names: string[]) => {
    const dataTransfer = new DataTransfer()
    for (const one of names) dataTransfer.items.add(new File([''], one))
    // dispatchEvent returns false once a listener has cancelled the event, so true from drag means
    // that the dialog took it.
    return !target.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
  }
  for (const type of ['dragenter', 'dragover', 'drop']) expect(drag(dialog.element(), type, 'one')).toBe(true)
  drag(source.element(), 'dragover', 'one', 'two')
  await expect.element(page.getByRole('status')).toHaveTextContent('请只拖入一个本机文件夹')
  // What the browser sends in place of a drop that it was told to refuse.
  drag(source.element(), 'dragleave', 'one', 'two')
  await expect.element(alert).toHaveTextContent('请只拖入一个文件夹')
  // Refuses once, so the same folder is turned down on the first drop and taken on the second.
  validateDirectory.mockResolvedValueOnce(false)
  drag(source.element(), 'drop', 'one')
  await expect.element(alert).toHaveTextContent('该文件夹位置不受支持，请选择其他文件夹')
  drag(source.element(), 'drop', 'one')
  await expect.element(source).toHaveTextContent('one/work/one')
  expect(seen).not.toHaveBeenCalled()
  // A drag without files is left uncancelled.
  expect(drag(source.element(), 'dragover')).toBe(false)
  await userEvent.keyboard('{Escape}')
  await answer
})

test('a page that loses the dialog gets its answer, and what was there before', async () => {
  const told = vi.fn()
  window.addEventListener('velquarin:desktop-create-project-availability', told)
  onTestFinished(() => window.removeEventListener('velquarin:desktop-create-project-availability', told))
  const first = start()
  const before = globalThis.__KVR_DESKTOP_CREATE_PROJECT__
  const second = start()
  const answer = second.open()
  await expect.element(dialog).toBeVisible()
  second.uninstall()
  expect(await answer).toBeUndefined()
  expect(globalThis.__KVR_DESKTOP_CREATE_PROJECT__).toBe(before)
  first.uninstall()
  expect(globalThis.__KVR_DESKTOP_CREATE_PROJECT__).toBeUndefined()
  // Two installs and two removals, one event each. The removals queued by start run after the test
  // body and so aren't counted.
  expect(told).toHaveBeenCalledTimes(4)
})
