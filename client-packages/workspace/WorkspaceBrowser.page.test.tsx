/*
 * Draws the sidebar in a real browser and works it as a user would, with presses, keys and drags.
 * `openBrowser` takes sessions, workspaces and the state to begin with, and hands back stores and
 * mocks. A test acts on the page or writes into a store with `set`, then reads the row keys in
 * document order with `rows` or looks at one row through `row`. Changes made through a store are
 * often polled for, as they are drawn later. Steps within a test build on what earlier ones left,
 * so their order counts.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { listOf, SHOWN, session, workspace } from './model/test-lists.ts'
import { sanitizeSearchQuery } from './search/use-session-search.ts'
import { openBrowser } from './test-browser.tsx'

/**
 * A plain string also matches within a longer name, so 'Talk 1' would meet 'Talk 10' too. Patterns
 * such as /^Talk 1 / with the closing space keep them apart.
 */
const row = (name: string | RegExp) => page.getByRole('treeitem', { name })
/** What each row says first, from top to bottom. */
const rows = () =>
  [...document.querySelectorAll('[data-row-key]')].map((one) =>
    one.getAttribute('data-row-key')?.replace('session:', ''),
  )
/**
 * `updatedAt` falls from `count` to 1, so s1 is the newest and sorting by time gives s1, s2, s3.
 * `rest` gets the number used in the id and is spread last, so it wins.
 */
const numbered = (count: number, rest: (index: number) => object = () => ({})) =>
  Array.from({ length: count }, (_, index) =>
    session(`s${index + 1}`, { title: `Talk ${index + 1}`, updatedAt: count - index, ...rest(index + 1) }),
  )
const ids = (sessions: { id: string }[]) => sessions.map(({ id }) => id)

test('a group shows what is new and what goes on, the rest in steps, and less again', async () => {
  const sessions = numbered(20, (index) => (index === 8 ? { running: true } : index === 60 ? SHOWN : {}))
  const { open, sessions: list } = openBrowser(listOf(...sessions), [workspace('w', ids(sessions)), workspace('x')])
  expect(rows()).toEqual(['workspace:w', 'workspace:x'])
  await row('Room w').click()
  // The running s8 is eighth, so the group reaches down to it and leaves 20 - 8 = 12 for the
  // button. Once nothing runs, "Show less" goes back to five.
  expect(rows()).toEqual(['workspace:w', ...ids(sessions).slice(0, 8), 'overflow:w', 'workspace:x'])

  const { byId, ...rest } = list.getSnapshot()
  list.set({ ...rest, byId: { ...byId, s8: { ...byId.s8!, running: false } } })
  // The second press lands on a row that has come to this place.
  await page.getByRole('button', { name: 'Show 12 more sessions' }).dblClick()
  expect(open).not.toHaveBeenCalled()
  // The steps are of five: 8 rows became 13, which leaves 7, then 18, which leaves 2, then 20. Had
  // the second press of the double click counted, only 2 would be left here.
  await page.getByRole('button', { name: 'Show 7 more sessions' }).click()
  await page.getByRole('button', { name: 'Show 2 more sessions' }).click()
  expect(rows()).toHaveLength(23)
  await page.getByRole('button', { name: 'Show less' }).click()
  await expect.element(page.getByRole('button', { name: 'Show 15 more sessions' })).toBeVisible()

  await row('Talk 3').click()
  expect(open).toHaveBeenCalledWith('s3')
})

test('runs of a task that follow each other share a row, but for those that have something to tell', async () => {
  const titles = ['Rates', 'Rates', 'Rates', 'Rates', 'Rates', 'Mail', 'Rates', 'Rates']
  const runs = titles.map((title, index) => session(`automation-${index}`, { title, updatedAt: 20 - index }))
  const own = ['Rates', 'Rates'].map((title, index) => session(`own-${index}`, { title, updatedAt: 5 - index }))
  const all = [...runs, ...own]
  const news = { running: false, completionUnread: true }
  const asked = { 'automation-2': { running: true, pendingInteraction: { kind: 'question' } } }
  const { statuses, view } = openBrowser(listOf(...all), [], { view: { groupBy: 'flat' }, statuses: asked })
  // Behind automation-0 stands 1, behind automation-2, which asks something, stand 3 and 4, and
  // behind automation-6 stands 7. Mail parts the later Rates from the earlier ones. The `own-` ids
  // have the same title but don't fold.
  const folded = ['automation-0', 'automation-2', 'automation-5', 'automation-6', 'own-0', 'own-1']
  expect(rows()).toEqual(folded)
  await page.getByRole('button', { name: 'Earlier runs: 2' }).click()
  // Only automation-2 has two runs behind it, yet its button brings out all four hidden ones, 1
  // and 7 included.
  expect(rows()).toEqual(ids(all))
  await page.getByRole('button', { name: 'Earlier runs: 2' }).click()
  expect(rows()).toEqual(folded)

  // `set` replaces the whole map, so automation-2 no longer asks and goes behind automation-1,
  // while 4 stays behind automation-3.
  statuses.set({ 'automation-1': { ...news, failed: true }, 'automation-3': news })
  const told = ['automation-0', 'automation-1', 'automation-3', ...folded.slice(2)]
  await expect.poll(rows).toEqual(told)
  statuses.set({})
  await expect.poll(rows).toEqual(['automation-0', ...folded.slice(2)])

  // What stands behind a row goes with it, and nothing gets between.
  const below = { targetPosition: { x: 60, y: 25 } }
  // Dropped on the lower half of automation-0, own-1 lands behind automation-4, the last run
  // folded there. Then that row goes below Mail and takes its five runs along, which gives own-1,
  // 5, 0 to 4, 6, 7, own-0.
  await userEvent.dragAndDrop(row(/Rates/).last(), row(/Rates/).first(), below)
  await userEvent.dragAndDrop(row(/Rates/).first(), row(/Mail/), below)
  const [first, others] = [ids(all).slice(0, 5), ids(all).slice(6, -1)]
  const order = ['own-1', 'automation-5', ...first, ...others]
  expect(view.getSnapshot().sessionOrderByAccount.__flat_session_order__).toEqual(order)
})

test('workspaces stand below the folder around theirs, and the conversation that is open shows by itself', async () => {
  const sessions = numbered(3, (index) => (index === 3 ? SHOWN : {}))
  const { view } = openBrowser(
    listOf(...sessions),
    [workspace('inner', ['s3'], { path: '/a/b/c' }), workspace('outer', ['s1'], { path: '/a' }), workspace('else')],
    { view: { groupBy: 'workspace-tree' } },
  )
  // Inner hangs on outer although /a/b between them is no workspace, and it stands before s1,
  // outer's own conversation. s2 is in none of the workspaces.
  await expect.poll(rows).toEqual(['workspace:outer', 'workspace:inner', 's3', 's1', 'workspace:else', 'workspace:'])
  // Only inner, which holds the open s3, was written down. Outer shows its rows without an entry.
  expect(view.getSnapshot().groupExpansion).toEqual({ inner: true })

  // The keys of a tree: outer is closed, and opened again with what it held.
  row('Room outer').element().focus()
  await userEvent.keyboard('{ArrowLeft}')
  expect(rows()).toEqual(['workspace:outer', 'workspace:else', 'workspace:'])
  // The right key opens outer and leaves the focus there, so two steps down pass inner and reach
  // s3. That works only if inner has stayed open.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{ArrowDown}')
  expect(document.activeElement).toBe(row('Talk 3').element())
})

test('a question is told by the nearest row in sight', async () => {
  const sessions = numbered(60)
  const { statuses, view } = openBrowser(
    listOf(...sessions),
    [workspace('inner', ids(sessions), { path: '/a/b' }), workspace('outer', [], { path: '/a' })],
    { view: { groupBy: 'workspace-tree', groupExpansion: { inner: false, outer: false } } },
  )
  const told = () =>
    page
      .getByTitle(/: /)
      .elements()
      .map((mark) => [mark.closest('[data-row-key]')!.getAttribute('data-row-key'), (mark as HTMLElement).title])
  expect(told()).toEqual([])
  statuses.set({ s55: { running: true, pendingInteraction: { kind: 'question' } } })
  const question = 'Talk 55: Waiting for answer'
  await expect.poll(told).toEqual([['workspace:outer', question]])
  view.actions.setGroupExpanded('outer', true)
  await expect.poll(told).toEqual([['workspace:inner', question]])
  // Open, the workspace doesn't reach down to it.
  view.actions.setGroupExpanded('inner', true)
  // Waits until inner is open, or the next check could pass on the rows from before. s55 lies
  // beyond the first rows, so inner goes on telling of it.
  await expect.element(row(/^Talk 1 /)).toBeVisible()
  expect(told()).toEqual([['workspace:inner', question]])
  statuses.set({ s3: { running: true, pendingInteraction: { kind: 'question' } } })
  // The new map no longer holds s55, and s3 is in sight itself, so no workspace has to speak for
  // it.
  await expect.poll(told).toEqual([])
})

test('each row is one stop for Tab, tells where it stands, and is reached by the keys of a tree', async () => {
  const sessions = numbered(40)
  openBrowser(
    listOf(...sessions),
    [workspace('outer', ids(sessions), { path: '/a' }), workspace('inner', [], { path: '/a/b' }), workspace('else')],
    { view: { groupBy: 'workspace-tree', groupExpansion: { outer: true } } },
  )
  const { dataset } = document.documentElement
  dataset.inputModality = 'keyboard'
  onTestFinished(() => void delete dataset.inputModality)
  const place = (name: string | RegExp) =>
    ['level', 'posinset', 'setsize'].map((kind) => Number(row(name).element().getAttribute(`aria-${kind}`)))
  // Outer's 41 children are inner and 40 conversations, those behind the overflow button included,
  // so the size can't come from counting drawn rows.
  expect([place('Room outer'), place('Room inner'), place(/^Talk 1 /), place('Room else')]).toEqual([
    [1, 1, 2],
    [2, 1, 41],
    [2, 2, 41],
    [1, 2, 2],
  ])
  // Looks for places besides the rows where Tab would stop. A button within a row has to carry a
  // `tabindex` of -1 to pass.
  const stops = document.querySelectorAll('[role=tree] :is(button, [tabindex]):not([tabindex="-1"], [data-row-key])')
  expect(stops).toHaveLength(0)

  row(/^Talk 1 /)
    .element()
    .focus()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(row('Room outer')).toHaveFocus()
  // Its buttons are reached sideways.
  await userEvent.keyboard('{ArrowRight}')
  // Outer is open already, so the right key moves on to its button instead of opening it.
  await expect.element(page.getByRole('button', { name: 'New session in Room outer' })).toHaveFocus()
  await userEvent.keyboard('{ArrowLeft}{ArrowDown}')
  await expect.element(row('Room inner')).toHaveFocus()
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(row('Room outer')).toHaveFocus()
  await userEvent.keyboard('{End}')
  await expect.element(row('Room else')).toHaveFocus()
  await userEvent.keyboard('{Home}')
  await expect.element(row('Room outer')).toHaveFocus()
})

test('of 10,000 conversations those in sight are drawn, and the one that has the focus', async () => {
  const sessions = numbered(10_000)
  const { open } = openBrowser(listOf(...sessions), [workspace('w', ids(sessions))], { view: { groupBy: 'flat' } })
  const area = document.querySelector('[data-sidebar-list-area]')!
  expect(rows().length).toBeLessThan(60)
  row(/^Talk 2 /)
    .element()
    .focus()
  // At 34 pixels a row, 5000 rows lie above this position, which brings Talk 5001 into sight.
  area.scrollTop = 34 * 5000
  await expect.element(row('Talk 5001')).toBeInTheDocument()
  expect(area.scrollHeight).toBeGreaterThan(34 * 10_000)
  // Talk 2 is still among the drawn rows, far above the others: an element taken out of the
  // document would lose the focus.
  expect(rows().length).toBeLessThan(70)
  await userEvent.keyboard('{Enter}')
  expect(open).toHaveBeenCalledWith('s2')
  // The neighbour is not drawn, but it is the next one.
  await userEvent.keyboard('{ArrowDown}')
  // `element()` throws when nothing matches, so this also shows that the row has been drawn by
  // now.
  expect(document.activeElement).toBe(row(/^Talk 3 /).element())
  await userEvent.keyboard('{End}')
  expect(document.activeElement).toBe(row('Talk 10000').element())
  await userEvent.keyboard('{Home}')
  expect(document.activeElement).toBe(row(/^Talk 1 /).element())
})

test('the list stands still under a double click, and the focus of a row that goes is its neighbour’s', async () => {
  const rows = [session('new', { blank: true, ...SHOWN }), ...numbered(4)]
  const { open, requestSessionRename, sessions, workspaces } = openBrowser(
    listOf(...rows),
    [workspace('w', ids(rows))],
    { view: { groupBy: 'flat' } },
  )
  // What was about to be written goes as soon as something else is shown.
  open.mockImplementation((id) => {
    // The first press opens s2 and takes `retainedBy` from the blank conversation, whose row at
    // the top would then go and let the others move up. The second press must still find Talk 2
    // under the pointer.
    sessions.set(listOf(...rows.map((one) => ({ ...one, retainedBy: one.id === id ? SHOWN.retainedBy : {} }))))
  })
  await page.getByText('Talk 2').dblClick()
  // Two presses make one call, with the id alone: a second argument of `undefined` would fail here
  // too.
  expect(open.mock.calls).toEqual([['s2']])
  expect(requestSessionRename).toHaveBeenCalledWith('s2', 'Talk 2')
  await expect.element(row('New Session')).not.toBeInTheDocument()

  row('Talk 2').element().focus()
  const archive = (...archivedSessionIds: string[]) =>
    workspaces.set({ ...workspaces.getSnapshot(), archivedSessionIds })
  archive('s2')
  await expect.element(row('Talk 3')).toHaveFocus()
  archive('s2', 's3', 's4')
  // Nothing is left below the focused Talk 3, so the focus goes to the row above.
  await expect.element(row('Talk 1')).toHaveFocus()
})

test('only a list that has come can be empty', async () => {
  const { sessions } = openBrowser({ ...listOf(), phase: 'pending' }, [], { view: { groupBy: 'flat' } })
  expect(rows()).toEqual([])
  sessions.set(listOf())
  await expect.element(page.getByText('No sessions yet')).toBeVisible()
})

test('a search finds titles at once and texts after a moment; what is opened from it comes in sight', async () => {
  const sessions = numbered(300)
  const { open, searchSessions, notifyArchivedNotOpenable, setWide, expandSidebar, controls } = openBrowser(
    listOf(...sessions),
    [workspace('w', ids(sessions))],
    { archivedSessionIds: ['s7'], view: { archivedFilter: 'show' } },
  )
  const field = page.getByRole('textbox', { name: 'Search session names' })
  searchSessions.mockImplementation(async (query) => ({
    items: query === 'Talk 29' ? [{ sessionId: 's7', snippet: 'about talk 29' }] : [],
    hasMore: false,
  }))
  await page.getByRole('button', { name: 'Search sessions' }).click()
  // All at once: on a busy machine the letters would come too slowly for one search.
  await field.fill('Talk 29')
  const found = () => page.getByRole('tree', { name: 'Search results' }).getByRole('treeitem').elements()
  // Talk 29 and Talk 290 to 299 make eleven by title; s7 comes later, by its text.
  expect(found()).toHaveLength(11)
  await expect.element(page.getByText('about talk 29')).toBeVisible()
  expect(searchSessions.mock.calls.map(([query]) => query)).toEqual(['Talk 29'])
  await userEvent.keyboard('{ArrowDown}')
  expect(document.activeElement).toBe(found()[0])

  await page.getByText('about talk 29').click()
  expect(notifyArchivedNotOpenable).toHaveBeenCalledOnce()
  expect(open).not.toHaveBeenCalled()
  await row('Talk 295').click()
  // s295 was found by its title and is not in the answer, so no search words go with it.
  expect(open).toHaveBeenCalledWith('s295')
  // The group was closed and s295 lies far beyond its first rows, so it takes both opening and
  // scrolling to get here.
  await expect.element(row('Talk 295')).toBeInViewport()
  await expect.element(field).toHaveValue('')

  // From the rail the sidebar unfolds first.
  setWide(false)
  await page.getByRole('button', { name: 'Search sessions' }).click()
  expect(expandSidebar).toHaveBeenCalled()
  setWide(true)
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('x{Escape}')
  await expect.element(field).toHaveValue('')
  await expect.element(page.getByRole('button', { name: 'Search sessions' })).toHaveFocus()
  await expect.element(page.getByRole('button', { name: 'View options' })).toBeVisible()
  expect(controls.state.getSnapshot().searchRequest).toBe(2)
})

// The limit is 500 UTF-16 units, and the emoji takes two. Behind 499 letters it would end at 501,
// so it goes as a whole and 499 remain. Behind 498 it ends at 500 and stays, and only the y is
// cut. The null character is dropped.
test.each([
  ['a\0b', 'ab'],
  ['x'.repeat(600), 'x'.repeat(500)],
  [`${'x'.repeat(499)}😀`, 'x'.repeat(499)],
  [`${'x'.repeat(498)}😀y`, `${'x'.repeat(498)}😀`],
])('what is typed is cut between characters', (typed, kept) => expect(sanitizeSearchQuery(typed)).toBe(kept))

test('conversations are dragged among their like, and the order becomes the user’s', async () => {
  const sessions = numbered(5)
  const { view } = openBrowser(listOf(...sessions), [workspace('w', ids(sessions))], {
    view: { groupExpansion: { w: true } },
    pinnedSessionIds: ['s5'],
  })
  const shown = () => rows().slice(1)
  expect(shown()).toEqual(['s5', 's1', 's2', 's3', 's4'])
  const drop = (from: string, to: string, y: number) =>
    userEvent.dragAndDrop(row(from), row(to), { targetPosition: { x: 60, y } })
  // Here 25 pixels down is the lower half of a row, so Talk 1 goes behind Talk 3; 5 pixels down
  // means before it.
  await drop('Talk 1', 'Talk 3', 25)
  expect(shown()).toEqual(['s5', 's2', 's3', 's1', 's4'])
  expect(view.getSnapshot().orderBy).toBe('manual')
  // Pinned ones stay among themselves.
  await drop('Talk 4', 'Talk 5', 5)
  expect(shown()).toEqual(['s5', 's2', 's3', 's1', 's4'])
})

test('what was begun first of all stays first in the user’s order once it is written', async () => {
  const sessions = numbered(3)
  const workspaces = [workspace('w', ['new', ...ids(sessions)])]
  const order = ['s3', 's1', 's2']
  const { sessions: list } = openBrowser(listOf(...sessions), workspaces, {
    view: { groupBy: 'flat', orderBy: 'manual', sessionOrderByAccount: { __flat_session_order__: order, w: order } },
  })
  expect(rows()).toEqual(order)
  list.set(listOf(session('new', { blank: true, ...SHOWN }), ...sessions))
  await expect.poll(rows).toEqual(['new', ...order])
  list.set(listOf(session('new', SHOWN), ...sessions))
  await expect.poll(() => row('new').query()).not.toBeNull()
  // Losing `blank` must not move it behind the three that the saved order names.
  expect(rows()).toEqual(['new', ...order])
})

test('workspaces are dragged among those of the same folder', async () => {
  const { insertWorkspaceBefore } = openBrowser(
    listOf(),
    [
      workspace('a'),
      workspace('inner', [], { path: '/a/inner' }),
      workspace('other', [], { path: '/a/other' }),
      workspace('b'),
    ],
    { view: { groupBy: 'workspace-tree' } },
  )
  const drop = (from: string, to: string, y: number) =>
    userEvent.dragAndDrop(row(`Room ${from}`), row(`Room ${to}`), { targetPosition: { x: 60, y } })
  await drop('a', 'b', 25)
  expect(insertWorkspaceBefore).toHaveBeenLastCalledWith('a', undefined)
  await drop('other', 'inner', 5)
  expect(insertWorkspaceBefore).toHaveBeenLastCalledWith('other', 'inner')
  // These two have different parents, so nothing is called. The last call can't show that, but the
  // count of three at the end does.
  await drop('inner', 'b', 5)
  // Over what belongs to another one, that one counts.
  await drop('b', 'inner', 5)
  // Inner lies within a, which is b's sibling, so b goes before a.
  expect(insertWorkspaceBefore).toHaveBeenLastCalledWith('b', 'a')
  expect(insertWorkspaceBefore).toHaveBeenCalledTimes(3)
})

test('a conversation is renamed where both presses meet its title', async () => {
  const { requestSessionRename } = openBrowser(listOf(session('s', { title: ' Plans ' })), [], {
    view: { groupBy: 'flat' },
  })
  const title = page.getByText('Plans')
  await title.dblClick()
  expect(requestSessionRename).toHaveBeenCalledWith('s', 'Plans')
  const press = (type: string, detail: number) =>
    title.element().dispatchEvent(new MouseEvent(type, { bubbles: true, detail }))
  press('mousedown', 1)
  window.dispatchEvent(new Event('blur'))
  press('dblclick', 2)
  // The one call is from the real double click above. The blur made the first press forgotten, so
  // the `dblclick` after it has only one half.
  expect(requestSessionRename).toHaveBeenCalledOnce()
})

test('Escape takes a drag back', async () => {
  const sessions = numbered(3)
  const { view } = openBrowser(listOf(...sessions), [], { view: { groupBy: 'flat' } })
  const input = cdp()
  // With this on, Chromium reports the data of a drag instead of starting it, and the test sends
  // the drag events itself.
  await input.send('Input.setInterceptDrags', { enabled: true })
  onTestFinished(() => void input.send('Input.setInterceptDrags', { enabled: false }))
  // Listens before the mouse moves, since that move sets off the event.
  const lifted = new Promise<{ data: object }>((resolve) => input.on('Input.dragIntercepted', resolve))
  // The test's page stands in a larger one, and may be drawn smaller there.
  const outside = window.frameElement!.getBoundingClientRect()
  const scale = outside.width / innerWidth
  const target = row('Talk 2').element()
  const place = (element: Element) => {
    const { x, y, height } = element.getBoundingClientRect()
    // Input is sent in coordinates of the outer page. If the frame is drawn at half size, `scale`
    // is 0.5 and 60 pixels inside become 30 outside, added to the frame's own offset. Four pixels
    // above the lower edge means behind the row.
    return { x: outside.x + (x + 60) * scale, y: outside.y + (y + height - 4) * scale }
  }
  const mouse = { button: 'left', buttons: 1, clickCount: 1 } as const
  await input.send('Input.dispatchMouseEvent', { ...mouse, type: 'mousePressed', ...place(row('Talk 1').element()) })
  await input.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseMoved', ...place(target) })
  const { data } = await lifted
  for (const type of ['dragEnter', 'dragOver'] as const)
    await input.send('Input.dispatchDragEvent', { type, ...place(target), data } as never)
  await expect.poll(() => target.className).toContain('dropAfter')
  await input.send('Input.dispatchDragEvent', { type: 'dragCancel', ...place(target), data } as never)
  await input.send('Input.dispatchMouseEvent', { ...mouse, type: 'mouseReleased', ...place(target) })
  await expect.poll(() => target.className).not.toContain('dropAfter')
  expect(rows()).toEqual(['s1', 's2', 's3'])
  // A drop that counted would have made this `manual`.
  expect(view.getSnapshot().orderBy).toBe('updated')
})
