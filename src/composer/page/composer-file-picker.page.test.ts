/*
 * Covers the way from the 'Open file' offer to a mention in the message: how paths are quoted,
 * which names may be uploaded, what a pick asks of the host and tells the user. For this,
 * `install` runs the real installer against a hand-made page context that records requests,
 * notices and inserted references. The last test works the browser's chooser itself and ends it
 * with events.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { expect, test, vi } from 'vitest'
import { createBrowserFilePicker } from './browser-file-picker.ts'
import { installComposerFilePicker, PICK_ONE_FILE } from './composer-file-picker.ts'
import { formatFileMention } from './file-mention.ts'
import { testComposer } from './test-composer.ts'
import { safeUploadName } from './workspace-upload.ts'

// White space calls for quotes, the ideographic U+3000 included. A quoted folder ends in a slash
// with its quote left open, and keepsQuote gives `docs` one that it would not need. A quote or a
// control character in the path yields undefined.
test.each([
  ['docs/plan.md', 'file', false, '@docs/plan.md'],
  ['My Docs/a b.txt', 'file', false, '@"My Docs/a b.txt"'],
  ['我的\u3000文档.md', 'file', false, '@"我的\u3000文档.md"'],
  ['My Docs', 'directory', false, '@"My Docs/'],
  ['docs', 'directory', false, '@docs/'],
  ['docs', 'directory', true, '@"docs/'],
  ['a"b', 'file', false, undefined],
  ['a\u0085b', 'file', false, undefined],
] as const)('%j as a %s is named %s%j', (path, kind, keepsQuote, mention) => {
  expect(formatFileMention({ path, kind }, keepsQuote)).toBe(mention)
})

test('a name is safe where it is one on every system', () => {
  // A device name counts only when it is the whole part before the first dot: con.txt and
  // com1.tar.gz are refused, console.txt and com10 are not.
  const safe = ['my notes.md', '.profile', 'console.txt', 'com10', 'a..b', '报告.pdf']
  const unsafe = ['', '.', '..', 'a/b', 'a\\b', 'a:b', 'what?', 'a\x00', 'a\x9f', 'report.', 'a ', 'con.txt', 'Nul']
  expect([...safe, ...unsafe, 'com1.tar.gz'].filter(safeUploadName)).toEqual(safe)
})

function install(answer: (path: string) => unknown, cwd: string | undefined = '/work') {
  const { input, notices } = testComposer()
  const bail = vi.fn(() => true)
  const scope = { bail }
  const scopes: Record<string, unknown> = { a: scope }
  let source: InputSource | undefined
  const ctx = {
    locale: {
      register: () => () => undefined,
      bind: () => (key: string, values: object) => [key, ...Object.values(values ?? {})].join(' '),
    },
    inputTriggers: {
      registerSource(given: InputSource) {
        source = given
        return () => undefined
      },
    },
    sessions: { scope: (id: string) => scopes[id], list: { getSnapshot: () => ({ byId: { a: { cwd } } }) } },
    get: () => ({ input: () => input }),
  } as unknown as PageContext
  const picker = { pickOne: vi.fn(async (): Promise<File | null> => new File(['x'], 'my notes.md')) }
  const asked: string[] = []
  const request = async (path: string) => {
    // Decoding leaves a plus sign that stands for a space, so the address expected below has one
    // in `my+notes.md`.
    asked.push(decodeURIComponent(path))
    return Response.json(answer(path))
  }
  const dispose = installComposerFilePicker(ctx, { picker, request, makeBatchId: () => 'batch' })
  const span = { start: 0, end: 1, draftRev: 0 }
  const candidate = { name: 'Open file', value: PICK_ONE_FILE }
  const pick = () => source!.onPick!({ session: { sessionId: 'a' }, candidate, span } as never)
  return { source: source!, pick, picker, asked, notices, bail, span, scopes, dispose }
}

const path = '.velquarin/attachments/batch/my notes.md'

test('a file is copied into the folder of the conversation, and the text speaks of the copy', async () => {
  const { source, pick, picker, asked, notices, bail, span } = install(() => ({ ok: true, value: { path: '/x' } }))
  const offers = (query: string, quoted = false) =>
    source.candidates({} as never, { query, quoted, signal: new AbortController().signal })
  // The offer comes for an empty query alone, not once something is typed or a quote is open.
  expect([offers(''), offers('a'), offers('', true)]).toMatchObject([[{ value: PICK_ONE_FILE }], [], []])

  // The second pick comes during the first: it is answered as handled but opens no second chooser.
  expect([pick(), pick()]).toEqual(['handled', 'handled'])
  await vi.waitFor(() => expect(notices).toEqual(['info: status.adding my notes.md', 'info: status.done my notes.md']))
  expect(picker.pickOne).toHaveBeenCalledOnce()
  expect(asked).toEqual([`/sidebar/upload?sessionId=a&cwd=/work&dir=/work&relativePath=${path.replace(' ', '+')}`])
  const reference = {
    source: 'desktop-add',
    ref: `@"${path}"`,
    label: 'my notes.md',
    appearance: 'file',
    clipboardText: `@"${path}"`,
    attachedPath: path,
  }
  // The reference carries the relative path that was asked for; the `/x` from the host's answer
  // does not appear in it.
  expect(bail).toHaveBeenCalledExactlyOnceWith('slash/input-insert-reference', { span, reference })

  // The input now turns the reference down, and the notice names the path of the copy.
  bail.mockReturnValue(false)
  pick()
  await vi.waitFor(() => expect(notices.at(-1)).toBe(`error: error.stale ${path}`))
})

test('what goes wrong is told once; who thinks better of it or goes away hears nothing', async () => {
  const refusal = { ok: false, error: { message: 'The disk is full.' } }
  const { pick, picker, asked, notices, scopes } = install(
    (path) => (path.endsWith('cwd') ? { ok: true, value: { cwd: '/found' } } : refusal),
    '',
  )
  pick()
  await vi.waitFor(() => expect(notices.at(-1)).toBe('error: error.upload The disk is full.'))
  // The host is asked for the folder first, and its answer `/found` goes into the upload.
  expect(asked).toEqual(['/sidebar/api/session.cwd', expect.stringContaining('cwd=/found')])

  picker.pickOne.mockResolvedValueOnce(new File([], 'con.txt'))
  // A pick during an earlier one opens no chooser, so it is repeated until the expected effect
  // shows.
  await vi.waitFor(() => {
    pick()
    expect(notices.at(-1)).toBe('error: error.invalidName')
  })
  const before = notices.length
  picker.pickOne.mockResolvedValueOnce(null)
  await vi.waitFor(() => {
    pick()
    expect(picker.pickOne).toHaveBeenCalledTimes(3)
  })
  // From here on the conversation has no scope: the chooser still opens, but no notice may follow.
  delete scopes.a
  await vi.waitFor(() => {
    pick()
    expect(picker.pickOne).toHaveBeenCalledTimes(4)
  })
  expect(notices).toHaveLength(before)
})

test("the page's chooser answers everybody who asks meanwhile, and gives the focus back", async () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  field.focus()
  const picker = createBrowserFilePicker()
  // The input is in the page before pickOne returns, so the query below finds it.
  const first = picker.pickOne()
  expect(picker.pickOne()).toBe(first)
  const input = document.querySelector<HTMLInputElement>('input[type=file]')!
  input.dispatchEvent(new Event('cancel'))
  expect(await first).toBeNull()
  expect([input.isConnected, document.activeElement]).toEqual([false, field])
  // A settled answer is not kept, so this call opens a new chooser, which the next line ends as
  // well.
  expect(picker.pickOne()).not.toBe(first)
  document.querySelector('input[type=file]')!.dispatchEvent(new Event('cancel'))
  field.remove()
})
