/*
 * Exercises the message composer in a real browser page, with real keys, clicks and files where
 * the browser allows it. Most tests draw a composer for one conversation id, act on its textarea,
 * and then look at the field, the `send` mock or the snapshot of the input's state. They share
 * `inputs`, from which each drawn composer gets its input, so a test that needs other sources or
 * uploads replaces it before drawing. A new start of the page is played by dispatching `pagehide`,
 * which has the drafts written, and then calling `loadPage` and drawing again. Stored drafts live
 * longer than `inputs`, which is why many tests use conversation ids of their own.
 */
import type { SessionBinding, SessionList } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { Context } from '@kestrove-ai/ravlin'
import { useLayoutEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import * as inputTrigger from '../../../kvr-client-ui-input-trigger/src/client.tsx'
import { draw, soon, wear } from '../test-page.tsx'
import css from './composer.css?inline'
import { Composer, type ComposerProps } from './composer.tsx'
import { ComposerInputs } from './composer-input.ts'
import { DraftAttachments } from './draft-attachments.ts'
import { draftIds, keepDraft } from './drafts.ts'

/** What a page keeps: one for each test, and a new one for a page that is loaded again. */
let inputs: ComposerInputs
// Only the inputs are replaced here. No stored draft is removed, so a test that leaves one behind
// has to use its own id or clear up.
beforeEach(() => {
  inputs = loadPage()
})
/**
 * The stubbed upload answers with the file's name as the attachment id. A file `b.png` is
 * therefore sent as `'b.png'`, which the tests can compare directly.
 */
const loadPage = (sources: readonly InputSource[] = []) =>
  new ComposerInputs(
    new DraftAttachments(async ({ file: { name } }) => ({
      attachmentId: name,
      mediaType: 'image/png',
      bytes: 1,
      width: 1,
      height: 1,
    })),
    createSnapshotStore(sources),
  )

/**
 * Draws a composer inside a small conversation and returns what a test needs to work on it. `rest`
 * is spread last, so a test can override any of the default props, such as `running` or `sources`.
 */
function drawComposer({
  id = 'a',
  isNew = false,
  send = vi.fn(async () => {}),
  ...rest
}: Partial<ComposerProps> & { id?: string; isNew?: boolean } = {}) {
  const session = { sessionId: id, session: {}, scope: new Context('session') } as unknown as SessionBinding
  // Marks the id as a new conversation before its input is asked for. New conversations have one
  // draft in common, while other ids each find their own.
  if (isNew) inputs.begin(id)
  const input = inputs.of(session)
  const { place, again } = draw(
    <div data-conversation-content>
      <p>
        <b>answer</b>
      </p>
      <Composer
        key={id}
        session={session}
        input={input}
        running={false}
        reachable
        send={send}
        stop={() => {}}
        takeUpLast={() => {}}
        sources={[]}
        renderSlot={() => null}
        {...rest}
      />
    </div>,
  )
  // The textarea is looked up once, so the tests rely on the same element staying in place through
  // later renders. `leave` draws nothing in its place, as if the conversation had been closed.
  return { field: place.querySelector('textarea')!, place, send, session, input, leave: () => again(null) }
}

test('Enter sends, but not inside an input method and not with Shift', async () => {
  const { field, send } = drawComposer()
  await userEvent.type(field, 'one{Shift>}{Enter}{/Shift}two')
  // Built by hand because typed keys cannot carry these flags. The event has to bubble, since
  // React listens at the root and not on the textarea.
  const enter = (rest: KeyboardEventInit) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...rest }))
  enter({ isComposing: true })
  // Some browsers report the Enter that ends a composition with `isComposing` already false. Then
  // only the key code 229 tells it from an Enter that is meant to send.
  enter({ keyCode: 229 })
  expect(send).not.toHaveBeenCalled()
  await userEvent.keyboard('{Enter}')
  // The arguments are the text, the ids of the attachments and the paths that were attached by
  // hand. Shift+Enter has become the line break in the text.
  await soon(() => expect(send).toHaveBeenCalledExactlyOnceWith('one\ntwo', [], []))
  await soon(() => expect(field.value).toBe(''))
})

test('what works on after the answer can be stopped, and keeps no message waiting', async () => {
  const stop = vi.fn()
  const { place } = drawComposer({ working: true, stop })
  // `working` is set while `running` stays false, so the button to stop stands beside the one to
  // send and does not replace it.
  const names = [...place.querySelectorAll('.kvr-composer-end button')].map(({ ariaLabel }) => ariaLabel)
  expect(names).toEqual(['composer.stopOthers', 'composer.send'])
  await userEvent.click(place.querySelector('.kvr-composer-stop')!)
  expect(stop).toHaveBeenCalledOnce()
})

test('a click on the button sends words, never the letters that they are being made of', async () => {
  const send = vi.fn(async () => {})
  const { field, place } = drawComposer({ send })
  const button = page.elementLocator(place.querySelector('.kvr-composer-send')!)
  const input = cdp()
  // Goes through the browser's own protocol to get a real, unfinished composition with the caret
  // at its end. `userEvent.type` would put in finished letters.
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  field.focus()
  await compose('fa huo shi jian')
  await button.click()
  expect(send).not.toHaveBeenCalled()
  // Committing the words is enough to send them: the click made during the composition is
  // remembered, and no second one follows here.
  await input.send('Input.insertText', { text: '发货时间' })
  await soon(() => expect(send).toHaveBeenCalledExactlyOnceWith('发货时间', [], []))
  await soon(() => expect(field.value).toBe(''))

  // Some systems end the composition with the press.
  await compose('fa huo')
  // Blurring on the press turns the letters into ordinary text before the click arrives, so at
  // that moment no composition is open any more. `once` keeps the next click free of this.
  button.element().addEventListener('pointerdown', () => field.blur(), { once: true })
  await button.click()
  // The one call is the message from the first half of the test. The letters stay in the field,
  // unsent.
  expect([field.value, send.mock.calls.length]).toEqual(['fa huo', 1])
  // Puts the next click well clear of the end of the composition. The same letters are then sent,
  // because this click is a decision of its own.
  await new Promise((resolve) => setTimeout(resolve, 150))
  await button.click()
  await soon(() => expect(send).toHaveBeenCalledTimes(2))
})

test('a text that could not be sent stays, also for the next time that the conversation is opened', async () => {
  const first = drawComposer({
    send: vi.fn(async () => {
      throw new Error('the host is away')
    }),
  })
  await userEvent.type(first.field, 'important{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('the host is away')
  expect(first.field.value).toBe('important')
  first.leave()
  // Another conversation starts empty, so the unsent text is kept by conversation id and not by
  // the place on the page.
  expect(drawComposer({ id: 'b' }).field.value).toBe('')
  expect(drawComposer({ id: 'a' }).field.value).toBe('important')
  // What was said then is old.
  expect(page.getByRole('alert').query()).toBeNull()
})

test('what is typed while a message is on its way belongs to the next one', async () => {
  // The promise stays open until the test settles it, so everything typed before that happens
  // while the message is being sent.
  const way = Promise.withResolvers<void>()
  const { field, input } = drawComposer({ id: 'fast', send: vi.fn(() => way.promise) })
  await userEvent.type(field, 'first{Enter}second')
  expect(field.value).toBe('second')
  // Added after Enter, so it is no part of the first message. The successful end of that send must
  // not clear it away together with what was sent.
  input.addFiles([new File(['x'], 'late.png', { type: 'image/png' })])
  way.resolve()
  await soon(() => expect(field.closest('[data-composer-card]')!.querySelector('.kvr-composer-send')).toBeEnabled())
  expect(field.value).toBe('second')
  expect(input.state.getSnapshot().attachmentIds).toHaveLength(1)

  const slow = Promise.withResolvers<void>()
  const both = drawComposer({ id: 'both', send: vi.fn(() => slow.promise) })
  await userEvent.type(both.field, 'first{Enter}second{Enter}')
  // The second Enter does not start a second send beside the first. The message goes out once the
  // first one has arrived.
  expect(both.send).toHaveBeenCalledOnce()
  slow.resolve()
  await soon(() => expect(both.send).toHaveBeenLastCalledWith('second', [], []))

  const lost = Promise.withResolvers<void>()
  const other = drawComposer({ id: 'faster', send: vi.fn(() => lost.promise) })
  await userEvent.type(other.field, 'first{Enter}second')
  lost.reject(new Error('the host is away'))
  // The text that failed is put back in front of what was typed since, on a line of its own, so
  // neither is lost.
  await soon(() => expect(other.field.value).toBe('first\nsecond'))
})

test('what was typed in one go is taken back in one go', async () => {
  const { field } = drawComposer({ id: 'undone' })
  await userEvent.type(field, 'hello world')
  document.execCommand('undo')
  // The text has 11 letters. An undo that took them back one by one would leave 10, so this bound
  // shows that the typing was undone as a group.
  expect(field.value.length).toBeLessThan(3)
})

test('the arrow up takes up the latest message where nothing is written yet', async () => {
  const takeUpLast = vi.fn()
  const { field } = drawComposer({ id: 'up', takeUpLast })
  // The first arrow finds an empty field and the second one finds `word`, where it has to stay an
  // ordinary key. Hence exactly one call.
  await userEvent.type(field, '{ArrowUp}word{ArrowUp}')
  expect(takeUpLast).toHaveBeenCalledOnce()
})

test('whoever stops an answer goes on typing', async () => {
  const stop = vi.fn()
  const { field, place } = drawComposer({ id: 'stopped', running: true, stop })
  await userEvent.click(place.querySelector('.kvr-composer-stop')!)
  expect(stop).toHaveBeenCalledOnce()
  // The click itself would leave the focus on the button, and the next keys would not reach the
  // text.
  expect(document.activeElement).toBe(field)
})

test('a message that is written while the agent is away waits', async () => {
  const { field, send } = drawComposer({ id: 'away', reachable: false })
  await userEvent.type(field, 'later{Enter}')
  expect(field.value).toBe('later')
  expect(send).not.toHaveBeenCalled()
})

test('new conversations share their draft until it is sent', async () => {
  await userEvent.type(drawComposer({ id: 'here', isNew: true }).field, 'plan')
  const { field, send } = drawComposer({ id: 'elsewhere', isNew: true })
  expect(field.value).toBe('plan')
  await userEvent.type(field, ' it{Enter}')
  expect(send).toHaveBeenCalledExactlyOnceWith('plan it', [], [])
  await soon(() => expect(field.value).toBe(''))
  await userEvent.type(field, 'more')
  // Sending made `elsewhere` a conversation of its own. What is typed there now is kept under its
  // id and no longer offered to new ones, so `next` is empty and `elsewhere` still has `more`.
  expect(drawComposer({ id: 'next', isNew: true }).field.value).toBe('')
  expect(drawComposer({ id: 'elsewhere' }).field.value).toBe('more')
})

test('a new conversation takes nothing of a message that is on its way', async () => {
  const way = Promise.withResolvers<void>()
  const { field, input } = drawComposer({ id: 'sending', isNew: true, send: () => way.promise })
  input.addFiles([new File(['x'], 'plan.png', { type: 'image/png' })])
  // The upload has to be stored before Enter, so that the image really goes along with the message
  // that is held up below.
  await soon(() => expect(input.attachments.stored(input.state.getSnapshot().attachmentIds)).toHaveLength(1))
  await userEvent.type(field, 'look{Enter}')
  expect(drawComposer({ id: 'after', isNew: true }).input.state.getSnapshot().attachmentIds).toEqual([])
  way.reject(new Error('the host is away'))
  // After the failure the text and the image return to the conversation they were sent from,
  // although another new one has been opened meanwhile.
  await soon(() =>
    expect(input.state.getSnapshot()).toMatchObject({ draft: 'look', attachmentIds: [expect.anything()] }),
  )
  // Takes the returned text and image away again, so that they are not left as a draft for later
  // tests.
  input.clear()
})

test('a message whose image was refused says so instead of doing nothing', async () => {
  // An upload that answers with a `message` in place of an attachment counts as refused. The
  // replacement must come before `drawComposer`, which reads `inputs`.
  inputs = new ComposerInputs(
    new DraftAttachments(async () => ({ message: 'This is no image.' })),
    createSnapshotStore([]),
  )
  const { field, input, send } = drawComposer({ id: 'refused' })
  input.addFiles([new File(['x'], 'plan.png', { type: 'image/png' })])
  await soon(() => expect([...input.attachments.uploads.getSnapshot().values()]).toMatchObject([{ status: 'failed' }]))
  await userEvent.type(field, 'look{Enter}')
  await soon(() => expect(document.body.textContent).toContain('plan.png: This is no image.'))
  expect(send).not.toHaveBeenCalled()
  input.clear()
})

test('sources offer references while a word is typed', async () => {
  const onPick = vi.fn(() => 'handled' as const)
  const source = (name: string, rest: Partial<InputSource>): InputSource => ({
    trigger: '@',
    name,
    candidates: (_session, { query }) =>
      ['plan.md', 'notes.md'].filter((file) => file.includes(query)).map((file) => ({ name: file, value: file })),
    ...rest,
  })
  // Rejects on every query. The lists expected below are still filled by the two other sources, so
  // one failing source must not hold up the rest.
  const broken = source('broken', { candidates: () => Promise.reject(new Error('no')) })
  const { field, place, send, session } = drawComposer({
    id: 'triggers',
    sources: [broken, source('plain', {}), source('own', { onPick })],
  })
  const options = () => [...place.querySelectorAll('[role=option]')].map((option) => option.textContent)

  // An `@` right after a Latin letter is part of a word, as in a mail address, and opens no list.
  await userEvent.type(field, 'mail a@b')
  expect(options()).toEqual([])
  // Chinese has no blank before it.
  for (const before of ['请看', '对比，', '（', 'see: ', '(']) {
    await userEvent.fill(field, `${before}@no`)
    // `no` matches only `notes.md`, which appears twice because `plain` and `own` both offer it.
    // `before` is compared too, so that a failure names the case.
    await soon(() => expect([before, options()]).toEqual([before, ['notes.md', 'notes.md']]))
    // Empties the list between the cases. Otherwise the next one could pass on options left over
    // from the last.
    await userEvent.fill(field, '是/否')
    await soon(() => expect(options()).toEqual([]))
  }
  await userEvent.fill(field, 'mail a@b')
  await userEvent.type(field, ' read @p')
  await soon(() => expect(options()).toEqual(['plan.md', 'plan.md']))
  // Typed on while the sources are still looking.
  await userEvent.keyboard('lan{Enter}')
  expect(field.value).toBe('mail a@b read @plan.md ')
  expect(send).not.toHaveBeenCalled()

  // A source that handles its own pick puts the reference in later, unless the text has changed by then.
  await userEvent.type(field, '@not')
  await soon(() => expect(options()).toHaveLength(2))
  // The arrow moves to the second option, which belongs to `own`. Its `onPick` returns
  // `'handled'`, so the composer leaves the text alone and hands over the span to be replaced.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  const [{ span }] = onPick.mock.lastCall as unknown as [{ span: { start: number; end: number; draftRev: number } }]
  const insert = () =>
    session.scope.bail('slash/input-insert-reference', { span, reference: { clipboardText: '@"my notes"' } })
  // `flushSync` makes React write the new text into the textarea before the next line reads it.
  expect(flushSync(insert)).toBe(true)
  expect(field.value).toBe('mail a@b read @plan.md @"my notes" ')
  // The first insertion changed the text, so the `draftRev` in the span is out of date and the
  // same call is refused.
  expect(insert()).toBe(false)
})

test('sources offer something also where the focus came back while the page was being drawn', async () => {
  const source: InputSource = { trigger: '@', name: 'files', candidates: () => [{ name: 'plan.md', value: 'plan.md' }] }
  const Card = () => {
    const [isOpen, setOpen] = useState(true)
    // The cleanup of a layout effect runs while React is still applying the change that removes
    // the button. The textarea thus gets its focus in the middle of a render, when a focus event
    // is easily missed.
    useLayoutEffect(() => (isOpen ? () => document.querySelector('textarea')!.focus() : undefined), [isOpen])
    return (
      isOpen && (
        <button type="button" onClick={() => setOpen(false)}>
          Allow
        </button>
      )
    )
  }
  const { place } = drawComposer({ id: 'focus', sources: [source], children: <Card /> })
  await userEvent.click(page.getByText('Allow'))
  // Typed without a click on the field, which would give it a second focus event and hide the
  // case.
  await userEvent.keyboard('@p')
  await soon(() => expect(place.querySelectorAll('[role=option]')).toHaveLength(1))
})

test('a command after a slash runs, and is no part of the message', async () => {
  const ctx = new Context('page') as unknown as PageContext
  // Provides `commandUi` and `inputTriggers`, so it has to run before the commands are added and
  // the sources are read.
  inputTrigger.apply(ctx)
  const run = vi.fn()
  ctx.commandUi.decorate('feedback', { available: () => true, run })
  ctx.commandUi.decorate('never', { available: () => false, run })
  const { field, place } = drawComposer({ id: 'commands', sources: ctx.inputTriggers.sources.getSnapshot() })
  await userEvent.type(field, 'fine /')
  await soon(() => expect(place.querySelectorAll('[role=option]')).toHaveLength(1))
  await userEvent.keyboard('fe{Enter}')
  // The command gets the id of the conversation. `/fe` is taken out of the text, and `fine ` with
  // its blank remains.
  await soon(() => expect(run).toHaveBeenCalledExactlyOnceWith('commands'))
  expect(field.value).toBe('fine ')

  await userEvent.clear(field)
  await userEvent.type(field, '/fe')
  await soon(() => expect(place.querySelectorAll('[role=option]')).toHaveLength(1))
  // The text is still `/fe`, but the caret now stands before the slash, so there is no command
  // being typed and the list closes.
  await userEvent.keyboard('{Home}')
  await soon(() => expect(place.querySelectorAll('[role=option]')).toHaveLength(0))
})

test('references stand in the text by their names, are edited as one and sent in words', async () => {
  wear(css)
  const sources: InputSource[] = [
    {
      trigger: '@',
      name: 'files',
      candidates: () => [{ name: 'plan.md', value: '@"my docs/plan.md"', icon: 'file' }],
      codec: { clipboardText: (ref) => ref, serialize: (ref) => `<${ref}>` },
    },
  ]
  inputs = loadPage(sources)
  const { field, place, send, input } = drawComposer({ id: 'references', sources })
  // Reduces each mark to letters, digits, underscores and dots, so that anything drawn around the
  // name does not count.
  const shown = () => [...place.querySelectorAll('mark')].map((mark) => mark.textContent?.replace(/[^\w.]/g, ''))
  await userEvent.type(field, 'Read @')
  await soon(() => expect(place.querySelector('[role=option]')).not.toBeNull())
  await userEvent.keyboard('{Enter}twice')
  expect(shown()).toEqual(['plan.md'])
  // The draft holds the full words although the page shows only `plan.md`. The length is that of
  // `@"my docs/plan.md"`: 2 signs, 15 for the path and 1 closing quote.
  expect(input.state.getSnapshot()).toMatchObject({
    draft: 'Read @"my docs/plan.md" twice',
    occurrences: [{ source: 'files', ref: '@"my docs/plan.md"', length: 18 }],
  })

  // The arrows step over it, one key deletes it, and another brings it back.
  await userEvent.keyboard('{ArrowLeft>6/}{ArrowLeft}x')
  expect(input.state.getSnapshot().draft).toBe('Read x@"my docs/plan.md" twice')
  await userEvent.keyboard('{Backspace}{ArrowRight}{Backspace}')
  // Two blanks remain, the one before the reference and the one after it: only the reference
  // itself was deleted.
  expect(input.state.getSnapshot().draft).toBe('Read  twice')
  await userEvent.keyboard('{Control>}z{/Control}')
  expect(shown()).toEqual(['plan.md'])

  // Somebody else adds one at the end, and none to a text that has changed since.
  const { draftRev } = input.state.getSnapshot()
  const folder = { source: 'gone', ref: '/src', label: 'src', appearance: 'folder', clipboardText: '[/src]' } as const
  // Positions count a reference as one place: 5 for `Read `, 1 for the reference and 6 for `
  // twice` make 12, while the draft with its full words is 29 long.
  const end = { start: 12, end: 12, draftRev }
  expect(flushSync(() => input.insertReference(folder, end))).toBe(true)
  expect(input.insertReference(folder, end)).toBe(false)
  await userEvent.keyboard('{Enter}')
  // No source is called `gone`, so there is no codec for the folder and its `clipboardText` is
  // sent as it is. The insertion also set a blank before it.
  expect(send).toHaveBeenCalledExactlyOnceWith('Read <@"my docs/plan.md"> twice [/src]', [], [])
})

test('a message that is taken back stands in the field as it was written', async () => {
  const find = (text: string) => [{ start: text.indexOf('@a'), words: '@a', ref: '@a', label: 'a.txt' }]
  const codec = { clipboardText: String, serialize: String, find }
  inputs = loadPage([{ trigger: '@', name: 'files', candidates: () => [], codec }])
  const { field, place, send, input } = drawComposer({ id: 'taken back' })
  flushSync(() => input.takeUp({ content: [{ type: 'text', text: 'See @a now' }] }))
  expect(place.querySelector('mark')?.textContent).toContain('a.txt')
  await userEvent.type(field, '{Enter}')
  expect(send).toHaveBeenCalledExactlyOnceWith('See @a now', [], [])
})

test('only what the user has attached by hand goes along as such, however the message comes about', async () => {
  const sources = createSnapshotStore<readonly InputSource[]>([])
  // Awaited because the plugin fills `sources`, which `loadPage` reads below.
  await new Context('page').plugin({
    apply: (ctx: any) => {
      inputTrigger.apply(ctx)
      sources.set(ctx.inputTriggers.sources.getSnapshot())
    },
  } as never)
  inputs = loadPage(sources.getSnapshot())
  const paper = '/home/me/my plan.pdf'
  const secret = '/home/me/secret'
  const words = `@"${paper}"`
  // `attachedPath` is what sets this reference apart from a path that was merely typed. It has to
  // survive the new start and end up in the third argument of `send`.
  const reference = { source: 'reference', ref: words, label: 'my plan.pdf', clipboardText: words, attachedPath: paper }
  const { field, input } = drawComposer({ id: 'by hand', isNew: true })
  await userEvent.type(field, `@${secret} `)
  // The typed text is the path with an `@` before it and a blank after it, so the reference goes
  // to the very end.
  const end = secret.length + 2
  const { draftRev } = input.state.getSnapshot()
  flushSync(() => input.insertReference(reference, { start: end, end, draftRev }))
  dispatchEvent(new Event('pagehide'))

  // The draft goes on after a new start, in another new conversation.
  inputs = loadPage(sources.getSnapshot())
  const next = drawComposer({ id: 'by hand too', isNew: true })
  next.field.focus()
  await userEvent.keyboard('{Enter}')
  const text = `@${secret} ${words}`
  expect(next.send).toHaveBeenLastCalledWith(text, [], [paper])

  // What waits is taken back and sent again: both are references now, and one of them was only typed.
  const content = [{ type: 'text' as const, text }]
  // The message has to be through before another is taken up.
  await soon(() => expect(next.input.state.getSnapshot().phase).toBe('editing'))
  flushSync(() => next.input.takeUp({ content, attached: [{ path: paper, target: paper, isFile: true }] }))
  // The codec recognises both paths in the text, but `attached` names only the paper. A mark alone
  // must therefore not count as attached by hand.
  expect(next.place.querySelectorAll('mark')).toHaveLength(2)
  next.field.focus()
  await userEvent.keyboard('{Enter}')
  // Without the count, the check below could be met by the first send, which had the same
  // arguments.
  expect(next.send).toHaveBeenCalledTimes(2)
  expect(next.send).toHaveBeenLastCalledWith(text, [], [paper])
})

test('a draft with its references and images is there again when the page is loaded anew', async () => {
  const { field, input } = drawComposer({ id: 'kept' })
  await userEvent.type(field, 'Look at ')
  const span = { start: 8, end: 8, draftRev: input.state.getSnapshot().draftRev }
  input.insertReference({ source: 's', ref: 'a', label: 'a.txt', clipboardText: '@a.txt' }, span)
  input.addFiles([new File(['x'], 'b.png', { type: 'image/png' })])
  // Waits for the upload, so that the draft is stored with an image that has its id and can be
  // sent after the new start.
  await soon(() => expect(input.isReady()).toBe(true))
  dispatchEvent(new Event('pagehide'))
  inputs = loadPage()
  const again = drawComposer({ id: 'kept' })
  expect(again.place.querySelector('mark')?.textContent).toContain('a.txt')
  await userEvent.type(again.field, '{Enter}')
  expect(again.send).toHaveBeenCalledExactlyOnceWith('Look at @a.txt', ['b.png'], [])
})

test('what was sent right before the application ended stands in no composer again', async () => {
  for (const words of ['Pay them', 'Pay them all']) {
    const { field } = drawComposer({ id: 'ended', isNew: true })
    await userEvent.fill(field, words)
    dispatchEvent(new Event('pagehide'))
    inputs = loadPage()
    const { input } = drawComposer({ id: 'ended' })
    // Stands for finding the message in the conversation after all. Only a draft with exactly the
    // same text is dropped; `Pay them all` merely begins like it and is kept.
    flushSync(() => input.forget({ content: [{ type: 'text', text: 'Pay them' }] }))
    expect(input.state.getSnapshot().draft).toBe(words === 'Pay them' ? '' : words)
  }
  // The conversation is no longer blank, so the draft left under `ended` stops being the one that
  // new conversations share.
  inputs.follow(createSnapshotStore({ byId: { ended: { blank: false } } } as never))
  expect(drawComposer({ id: 'next', isNew: true }).field.value).toBe('')
})

test('a draft goes with its conversation, and a text that somebody prepares replaces only what it may', async () => {
  const { input, field } = drawComposer({ id: 'gone' })
  const list = createSnapshotStore<any>({ byId: { gone: {} } })
  // `follow` returns the function that ends it, which runs when the test is over.
  onTestFinished(inputs.follow(list))
  expect(flushSync(() => input.requestDraftInitialization({ prompt: 'Fix the build' }))).toBe('initialized')
  expect(field.value).toBe('Fix the build')
  // A prepared text fills an empty field but does not replace one that has words in it, unless
  // `clearPreviousDraft` is set as below.
  expect(input.requestDraftInitialization({ prompt: 'Another' })).toBe('kept')
  expect(flushSync(() => input.requestDraftInitialization({ prompt: 'Third', clearPreviousDraft: true }))).toBe(
    'initialized',
  )
  // The conversation is missing from the new list, and that alone removes its draft, both from the
  // field and from what is stored.
  flushSync(() => list.set({ byId: { other: {} } }))
  expect(field.value).toBe('')
  expect(draftIds()).not.toContain('gone')
})

test('drafts are kept as long as there is room for them, the latest whatever its length', () => {
  // Stores `count` drafts of the given length, has them written, and returns how many with that
  // name are left.
  const keep = (name: string, count: number, length: number) => {
    for (let index = 0; index < count; index += 1)
      keepDraft(`${name}${index}`, { text: 'x'.repeat(length), references: {}, attachments: [], isNew: false })
    dispatchEvent(new Event('pagehide'))
    return draftIds().filter((id) => id.startsWith(name)).length
  }
  expect(keep('short', 200, 1000)).toBe(200)
  // 30 texts of 50,000 are more than there is room for, and 20 of them stay.
  expect(keep('long', 30, 50_000)).toBe(20)
  expect(keep('longest', 1, 2_000_000)).toBe(1)
  expect(keep('last', 1, 1000)).toBe(1)
  // A text that is longer than all the room costs no other its place.
  expect(draftIds().filter((id) => id.startsWith('long'))).toHaveLength(19)
  expect(draftIds()).not.toContain('longest0')
  // Removes every stored draft and has that written too, so that later tests find the room empty.
  for (const id of draftIds()) keepDraft(id, undefined)
  dispatchEvent(new Event('pagehide'))
})

test('keys that nobody else uses write, after a click on the conversation and after an image was added', async () => {
  const { field, place } = drawComposer({ id: 'keys' })
  const elsewhere = document.body.appendChild(document.createElement('input'))
  onTestFinished(() => elsewhere.remove())
  await userEvent.click(place.querySelector('p')!)
  await soon(() => expect(document.activeElement).toBe(field))
  await userEvent.dblClick(place.querySelector('b')!)
  // The focus may move a little after a click. The pause gives it time to do so, and the selected
  // word must still be selected afterwards.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(`${getSelection()}`.trim()).toBe('answer')
  await userEvent.keyboard('a')
  expect(field.value).toBe('a')

  const chooser = place.querySelector<HTMLInputElement>('input[type=file]')!
  // Puts the focus on the button first, as it would be after opening the file chooser by hand.
  // Adding the file has to bring it back to the text.
  place.querySelector<HTMLElement>('.kvr-composer-start button')!.focus()
  await userEvent.upload(chooser, new File(['x'], 'a.png', { type: 'image/png' }))
  expect(document.activeElement).toBe(field)

  await userEvent.click(elsewhere)
  await userEvent.keyboard('b')
  // The other input lies outside the conversation and uses its keys itself, so the composer must
  // not draw them to its own field.
  expect([elsewhere.value, field.value]).toEqual(['b', 'a'])
})

test('a file of the conversation’s folder is still found once the draft goes on in another folder', () => {
  const rows = { a: { cwd: '/my work' }, b: { cwd: '/my work' }, c: { cwd: '/home' } }
  const list = createSnapshotStore({ byId: rows } as unknown as Pick<SessionList, 'byId'>)
  onTestFinished(inputs.follow(list))
  // Works on the inputs alone, with no composer drawn. Each call begins a new conversation, which
  // takes over the shared draft.
  const begin = (sessionId: string) => {
    inputs.begin(sessionId)
    return inputs.of({ sessionId, scope: new Context(sessionId) as unknown as PageContext })
  }
  const written = '@.velquarin/attachments/1/plan.md'
  const reference = { source: 'desktop-add', ref: written, label: 'plan.md', clipboardText: written }
  begin('a').insertReference(reference, { start: 0, end: 0, draftRev: 0 })
  // `b` has the same folder as `a`, so the relative path still leads to the file and stays as it
  // was written.
  expect(begin('b').state.getSnapshot().draft).toMatch(/^@\.velquarin/)
  // From `/home` the relative path would lead nowhere, so it is made absolute with the folder of
  // `a`. The quotes are needed for the blank in `/my work`.
  expect(begin('c').state.getSnapshot().draft).toMatch(/^@"\/my work\/.velquarin\/attachments\/1\/plan.md"/)
})
