/*
 * Checks in a real page what the workspace rows say, and that the style sheets and the class names
 * in code agree. The first two tests call the text functions directly. The third opens the whole
 * browser over a stubbed folder snapshot and follows one row from unavailable to usable. The last
 * reads the style elements in the document.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { browserStyles, pickerStyles, rowStyles } from './kit/style-modules.ts'
import { listOf, session, workspace } from './model/test-lists.ts'
import { t } from './model/test-page.tsx'
import { WORKSPACE_AVAILABILITY_EVENT } from './model/workspace-folders-contract.ts'
import { createdLabel, hoverTimeLabel, sessionStatuses, timeLabel } from './sessions/row-texts.ts'
import { openBrowser } from './test-browser.tsx'

const idle = { running: false, runningSubagentCount: 0, completed: false }

// Each status is told as its values joined by blanks, so the order of its properties counts.
// Failed goes before completed, a running subagent keeps a completed conversation ongoing, and a
// pending approval displaces Running but not the count of subagents.
test.each([
  [idle, ['idle Idle']],
  [{ ...idle, completed: true }, ['done Completed']],
  [{ ...idle, completed: true, failed: true }, ['failed failed']],
  [{ ...idle, completed: true, runningSubagentCount: 1 }, ['ongoing 1 subagent running']],
  [{ ...idle, running: true, runningSubagentCount: 2 }, ['ongoing Running', 'ongoing 2 subagents running']],
  [
    { ...idle, running: true, runningSubagentCount: 2, pendingInteraction: 'approval' as const },
    ['warning Waiting for approval Approval', 'ongoing 2 subagents running'],
  ],
])('%j is told as %j', (node, told) =>
  expect(sessionStatuses(node, t).map((status) => Object.values(status).join(' '))).toEqual(told),
)

test('times are told in few letters, and in full where there is room', () => {
  const hour = 3_600_000
  expect([0, 59_000, 5 * hour].map((ago) => timeLabel(0, ago, t))).toEqual(['now', 'now', '5h'])
  expect([0, 5 * hour].map((ago) => hoverTimeLabel(0, ago, t))).toEqual(['now', '5h ago'])
  // Months count from zero in Date, so 2 is March. Day and month stay unpadded, while 9:07 becomes
  // 09:07.
  expect(createdLabel(new Date(2026, 2, 5, 9, 7).getTime(), t)).toBe('Created 2026-3-5 09:07')
})

test('a workspace whose folder is gone says so, and takes no new conversation until it is back', async () => {
  const folders = new Map([['gone', { workspaceId: 'gone', path: '', status: 'missing', reason: '目录不存在' }]])
  vi.stubGlobal('__KVR_DESKTOP_WORKSPACE_AVAILABILITY__', { getSnapshot: () => folders })
  onTestFinished(() => void vi.unstubAllGlobals())
  const { startSession } = openBrowser(listOf(session('s')), [workspace('gone'), workspace('new')])
  const create = (name: string) =>
    page
      .getByRole('button', { name: `New session in Room ${name}`, includeHidden: true })
      .element() as HTMLButtonElement
  expect([...document.querySelectorAll('[role=treeitem]')].map((row) => row.textContent)).toEqual([
    'Room gone不可用',
    'Room new检查中',
    'Ungrouped',
  ])
  expect(create('gone').disabled).toBe(true)
  vi.unstubAllGlobals()
  // Taking the stub away tells the page nothing by itself; the event does, and the poll below
  // waits for the redraw.
  window.dispatchEvent(new Event(WORKSPACE_AVAILABILITY_EVENT))
  await expect.poll(() => create('gone').disabled).toBe(false)
  create('gone').click()
  expect(startSession).toHaveBeenCalledWith('gone')
  await expect.element(page.getByRole('treeitem', { name: 'Room gone' })).toHaveAttribute('aria-expanded', 'true')
})

test.each([
  ['WorkspaceBrowser', browserStyles],
  ['Rows', rowStyles],
  ['WorkspacePicker', pickerStyles],
])('%s has a rule for each of its names, and no others', (name, styles) => {
  const css = document.querySelector(`style[data-plugin-css$="/${name}"]`)!.textContent!
  const names = css.match(/\bkvr[A-Z]\w+_[\w-]+/g)
  // A repeated selector counts once. Sorting both sides leaves only missing or surplus names to
  // fail.
  expect([...new Set(names)].sort()).toEqual(Object.values(styles).sort())
})
