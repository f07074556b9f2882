/*
 * Starts the real desktop against a model endpoint whose answers are scripted, and checks what a
 * notification card shows and what the window itself asks. Each test first sends the main window
 * away, then lets an agent need something, and reads or clicks the card through scripts run in its
 * page. Two readings tell who holds a request: the text of the card, and `userRequests.pending`,
 * which stays empty while a card has the request and lists it once the window has taken over.
 * Nearly every step waits, because agent, cards and window go on by themselves after a command has
 * returned.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { startSite } from '../src/browser/test-site.ts'
import { type Desktop, hasScreen, machine, press as pressInWindow, startScreen } from './desktop.ts'

const site = startSite({ '/': '<h1>Prices</h1>' })

/**
 * Sends a user's message into the conversation `talk`. The callback runs inside the desktop, so
 * the text is handed over as an argument of `run`.
 */
const write = (desktop: Desktop, text: string) =>
  desktop.run(async ({ ctx }, words) => {
    // Creates the conversation with the first message only, so that a later call goes on with the
    // same one.
    const agent = ctx.agents.get('talk') ?? (await ctx.agents.create({ sessionId: 'talk', meta: {} })).agent
    const content = [{ type: 'text' as const, text: words }]
    agent.followup({ id: crypto.randomUUID(), role: 'user', content, source: { kind: 'user' } })
  }, text)

/** Runs a script in the card that is in sight. */
const inCard = (desktop: Desktop, script: string) =>
  desktop.run(async ({ windows }, script) => {
    // Cards are told from the main window by their address, and hidden ones do not count. Without
    // a visible card the answer is `undefined`, which the tests use as proof that none is there.
    const card = windows().find(({ page, visible }) => visible && page.url.includes('notification'))
    return card?.page.runScript<string>(script)
  }, script)

/**
 * While there is no card yet, `inCard` answers `undefined`, the expectation fails, and `waitFor`
 * tries again.
 */
const cardSays = (desktop: Desktop, text: string) =>
  vi.waitFor(async () => expect(await inCard(desktop, 'document.body.innerText')).toContain(text))

/**
 * Only builds the script, which `inCard` then has to run. A button goes by its `ariaLabel` before
 * its text, and the match must be exact; the text is pasted between single quotes, so it must not
 * contain one.
 */
const press = (text: string) =>
  `[...document.querySelectorAll('button')].find((button) => (button.ariaLabel ?? button.innerText) === '${text}').click()`

/**
 * The first of `windows()` is taken to be the main window. Hiding and showing take effect later
 * than the call, so both directions are waited for.
 */
const isInFront = (desktop: Desktop, wanted: boolean) =>
  vi.waitFor(async () => expect(await desktop.run(({ windows }) => windows()[0]!.focused)).toBe(wanted))

/** Waits until the list of conversations says so. */
const isListed = (desktop: Desktop, words: string) =>
  vi.waitFor(async () => {
    // The texts of all rows become one string, so the words may stand in any row. With several
    // conversations they have to be words that only the wanted row has.
    const rows = `[...document.querySelectorAll('[role=treeitem]')].map((row) => row.innerText).join()`
    expect(await desktop.run(({ page }, script) => page()!.runScript<string>(script), rows)).toContain(words)
  })

/** As from the tray's menu, which names what the list has. */
const show = (desktop: Desktop, sessionId: string) =>
  desktop.run(
    ({ page }, id) => page()!.send('desktop.tray-conversations.action', { type: 'open-session', sessionId: id }),
    sessionId,
  )

/** What the conversation itself asks. */
const asked = (desktop: Desktop) =>
  desktop.run(({ ctx }) => ctx.userRequests.pending('talk').map((request) => request.kind))

test.runIf(hasScreen)('cards take decisions and replies while the window is away, and only then', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => endpoint.close())
  // Without a screen cards have less room than their texts need.
  const screen = { DISPLAY: await startScreen() }
  const desktop = await machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted', ...screen }).start()
  await desktop.healthy()
  // The last message of the latest request, which is what the model was told last: the output of a
  // tool or a reply of the user.
  const lastSaid = () => endpoint.requests.at(-1)?.body.messages.at(-1).content
  const run = (command: string) => ({ calls: [{ name: 'bash', input: { command } }] })

  // A healthy page may still have to be painted, and shows its window then.
  await isInFront(desktop, true)
  await desktop.run(({ windows }) => windows()[0]!.hide())
  await isInFront(desktop, false)
  // One answer is used up for each request: the first runs the command, the second follows its
  // output. The text has two spaces and a line break, and the card is expected to show it with
  // single spaces.
  endpoint.reply(run('echo tea'), { text: ['Tea  is\nready.'] })
  await write(desktop, 'Make tea')
  await cardSays(desktop, 'bash · Run: echo tea')
  // The card has the approval, so the conversation itself must not ask for it too.
  expect(await asked(desktop)).toEqual([])
  await inCard(desktop, press('Allow once'))
  await cardSays(desktop, 'Tea is ready.')
  // The output of `echo tea` has reached the model, so the click on the card really let the
  // command run.
  expect(lastSaid()).toBe('tea')

  const questions = [{ question: 'With milk?' }]
  // These have to be queued before the reply is sent, since the reply makes the agent ask the
  // endpoint at once.
  endpoint.reply({ calls: [{ name: 'ask_user', input: { questions } }] }, run('echo milk'), { text: ['Enjoy.'] })
  // `insertText` goes to the focused field and fires the events of typing, which setting `value`
  // would not do.
  await inCard(desktop, `document.querySelector('input').focus(); document.execCommand('insertText', false, 'Another')`)
  await inCard(desktop, press('Send'))
  await cardSays(desktop, 'Your Answer Is Needed')
  expect(lastSaid()).toBe('Another')
  await inCard(desktop, press('Open Velquarin'))
  // Opening the window moves the open question from the card into the conversation.
  await vi.waitFor(async () => expect(await asked(desktop)).toEqual(['question']))
  await isInFront(desktop, true)

  // From here on the user is there.
  await desktop.run(({ ctx }) => {
    const [request] = ctx.userRequests.pending('talk')
    ctx.userRequests.answer('talk', request!.id, { kind: 'question', answers: { 1: ['Yes'] } })
  })
  await vi.waitFor(async () => expect(await asked(desktop)).toEqual(['approval']))
  // Checked only after the approval is known to be pending; earlier, a missing card would prove
  // nothing.
  expect(await inCard(desktop, 'document.body.innerText')).toBeUndefined()
})

test.runIf(hasScreen)('a conversation that the user opens asks by itself, and no card covers it', async () => {
  const endpoint = await scriptedEndpoint()
  onTestFinished(() => endpoint.close())
  // Makes the command from the conversation's own message: `Green` leads to `echo Green`, so the
  // text of a card tells whose it is.
  endpoint.answer(({ messages }) => ({
    calls: [{ name: 'bash', input: { command: `echo ${messages.at(-1).content}` } }],
  }))
  const screen = { DISPLAY: await startScreen() }
  const desktop = await machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted', ...screen }).start()
  await desktop.healthy()
  await isInFront(desktop, true)
  await desktop.run(({ windows }) => windows()[0]!.hide())
  await isInFront(desktop, false)
  for (const name of ['Green', 'Black', 'White']) {
    await desktop.run(async ({ ctx }, text) => {
      const [workspace] = ctx.workspaceRegistry.list()
      const { agent } = await ctx.agents.create({ sessionId: text, meta: { cwd: workspace!.path } })
      await workspace!.attachSession(text)
      agent.followup({ id: text, role: 'user', content: [{ type: 'text', text }], source: { kind: 'user' } })
    }, name)
    // Whoever asks only once the window is in front gets no card.
    await vi.waitFor(async () =>
      expect(await desktop.run(({ ctx }, id) => ctx.userRequests.waitsFor(id), name)).toBe('approval'),
    )
  }
  // Names the conversations that ask in the window. Those that wait behind a card are left out,
  // although `waitsFor` reports them as well.
  const waiting = () =>
    desktop.run(({ ctx }) => ['Green', 'Black', 'White'].filter((id) => ctx.userRequests.pending(id).length))
  await cardSays(desktop, 'echo Green')
  await inCard(desktop, press('Open Velquarin'))
  // What the card says that the window finds when it comes to the front is over too.
  await vi.waitFor(async () => expect(await waiting()).toEqual(['Green', 'Black']))
  // `White` alone is still left to a card, so the next steps can open exactly this one from the
  // list.
  await cardSays(desktop, 'echo White')
  await isListed(desktop, 'White')
  await show(desktop, 'White')
  await vi.waitFor(async () => expect(await waiting()).toEqual(['Green', 'Black', 'White']))
  expect(await inCard(desktop, 'document.body.innerText')).toBeUndefined()
})

test.runIf(hasScreen)(
  'an agent that waits is marked from the first moment: by a card, then there, then on a page',
  async () => {
    const url = `${site.origin}/`
    // The third answer hangs after its first word, which keeps the agent running while the page is
    // clicked.
    const endpoint = await scriptedEndpoint(
      { calls: [{ name: 'ask_user', input: { questions: [{ question: 'With milk?' }] } }] },
      { calls: [{ name: 'browser_open', input: { url } }] },
      { text: ['Well'], hang: true },
    )
    onTestFinished(() => endpoint.close())
    const screen = { DISPLAY: await startScreen(), TABWRIGHT_COMMAND: 'no-such-tool' }
    const desktop = await machine({ KVR_LLM_BASE_URL: endpoint.baseUrl, KVR_LLM_MODEL: 'scripted', ...screen }).start()
    await desktop.healthy()
    await isInFront(desktop, true)
    await desktop.run(({ windows }) => windows()[0]!.minimize())
    await isInFront(desktop, false)
    const inPage = <T>(script: string) => desktop.run(({ page }, text) => page()!.runScript<T>(text), script)
    const isMarked = (words: string) => isListed(desktop, words)

    await write(desktop, `Look at ${url}`)
    await cardSays(desktop, 'Your Answer Is Needed')
    expect(await asked(desktop)).toEqual([])
    // The mark has to be there although `pending` is empty, so it cannot depend on that list
    // alone.
    await isMarked('Waiting for answer')
    await inCard(desktop, press('Open Velquarin'))
    await vi.waitFor(async () => expect(await asked(desktop)).toEqual(['question']))
    await isMarked('Waiting for answer')
    await show(desktop, 'talk')
    await desktop.run(({ ctx }) => {
      const [request] = ctx.userRequests.pending('talk')
      ctx.userRequests.answer('talk', request!.id, { kind: 'question', answers: { 1: ['Yes'] } })
    })

    // The agent has no step to take there yet when the user clicks into its page.
    await vi.waitFor(() => expect(endpoint.requests).toHaveLength(3))
    await isMarked('Running')
    // The whole block is tried again until the click has worked: at first the page may have no
    // place or no width, and a click may come too early.
    await vi.waitFor(async () => {
      const place = await inPage<DOMRect>(
        `document.querySelector('.kvr-browser-page')?.getBoundingClientRect().toJSON()`,
      )
      expect(place?.width).toBeGreaterThan(0)
      await desktop.run(
        async ({ page }, x, y) => {
          // Press and release together make one click, 50 pixels inside the corner of the page:
          // with the corner at 300, 100 it lands at 350, 150. Detaching lets a further round
          // attach again.
          const { debugger: input } = page()!
          await input.attach()
          for (const type of ['mousePressed', 'mouseReleased'])
            await input.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 })
          input.detach()
        },
        place.x + 50,
        place.y + 50,
      )
      // The column says so first. Another click, which comes after the page was handed back, would take it again.
      const control = `document.querySelector('.kvr-browser-control button')?.innerText`
      expect(await inPage(control)).toBe('Hand back')
    })
    await isMarked('Waiting for approval')
    await pressInWindow(desktop, 'Hand back')
    await isMarked('Running')
  },
)
