/*
 * Checks ordering, grouping, row details, search and folder names against small hand-made lists.
 * The first and last tests bring their own data. The three between them share `sessions`, `rooms`,
 * `rowState` and `statuses`, so a change to one fixture row can shift the expected ids, counts and
 * order in several tests at once.
 */
import { expect, test } from 'vitest'
import { abbreviateHomePath, owningParentFolder, workspaceDisplayTitle, workspaceLabel } from './folder-names.ts'
import {
  deriveFlat,
  deriveGroups,
  orderByRecency,
  type RowState,
  reconcileManualOrder,
  sessionMemberIds,
} from './session-model.ts'
import { deriveSearchResults } from './session-search.ts'
import { listOf, SHOWN, session, workspace } from './test-lists.ts'

const state = (rest: Partial<RowState> = {}): RowState => ({
  pinnedSessionIds: [],
  archivedSessionIds: [],
  archivedFilter: 'default',
  ...rest,
})

test('the newest comes first; an order of the user keeps what it knows and takes in the rest', () => {
  const { byId } = listOf(
    session('b', { updatedAt: 1 }),
    session('a', { updatedAt: 1 }),
    session('new', { updatedAt: 3 }),
    session('pin', { updatedAt: 2 }),
    session('old', { updatedAt: 9 }),
  )
  const members = ['a', 'b', 'new', 'pin', 'old']
  // `a` and `b` tie at 1 and fall back to the order of their ids; `gone` has no summary and drops
  // out.
  expect(orderByRecency([...members, 'gone'], byId)).toEqual(['old', 'new', 'pin', 'a', 'b'])
  const rowState = state({ pinnedSessionIds: ['pin', 'old', 'gone'], archivedSessionIds: ['old'] })
  // The saved order yields only `b`: `deleted` is no member, and the second `b` is already taken.
  // `pin` is pinned but unsaved, so it leads. Of the rest, `new` (3) precedes `a` (1), and `old`
  // goes last despite its 9 because it is archived.
  expect(reconcileManualOrder(members, ['b', 'deleted', 'b'], byId, rowState)).toEqual(['pin', 'b', 'new', 'a', 'old'])
  // Without pins and archive marks, everything unsaved simply follows by age.
  expect(reconcileManualOrder(members, ['b'], byId)).toEqual(['b', 'old', 'new', 'pin', 'a'])
})

const sessions = listOf(
  session('done', { updatedAt: 9 }),
  session('blank', { blank: true, ...SHOWN }),
  session('other-blank', { blank: true }),
  session('parent', { updatedAt: 5, running: true }),
  ...['child-1', 'child-2', 'child-3'].map((id) => session(id, { origin: 'subagent', running: id !== 'child-3' })),
  session('pinned', { updatedAt: 1 }),
  session('archived', { updatedAt: 7 }),
  session('loose', { title: ' Loose ', cwd: '/home/me/notes/' }),
)
// `parent` gets three children, of which `child-3` is not running; hence the count of 2 below.
sessions.projectionsBySession = {
  parent: { values: { subagentCatalog: ['child-1', 'child-2', 'child-3'].map((id) => ({ id })) } },
}
/**
 * Of the eight ids in `w`, four show by default: `other-blank` is not open, `child-1` is a
 * subagent, `archived` is hidden and `gone` has no summary.
 */
const rooms = [
  workspace('w', ['done', 'blank', 'other-blank', 'parent', 'child-1', 'pinned', 'archived', 'gone']),
  workspace('empty'),
]
/**
 * `archived` is pinned too, to show that the archive mark outweighs the pin.
 */
const rowState = state({ pinnedSessionIds: ['pinned', 'archived'], archivedSessionIds: ['archived'] })
const statuses = {
  done: { running: false, completionUnread: true },
  parent: { running: true, pendingInteraction: { kind: 'question' } },
  loose: { running: true, pendingInteraction: { kind: 'something else' } },
}

test('each workspace has its conversations, in sections, and those of none stand at the end', () => {
  const shown = (archivedFilter: RowState['archivedFilter']) =>
    deriveGroups(sessions, rooms, { ...rowState, archivedFilter }, statuses, {
      expandedGroups: new Set(['w', '']),
    }).map(({ key, sessionCount, containsCurrent, sessions: rows }) => [
      key,
      sessionCount,
      containsCurrent,
      rows.map(({ id }) => id).join(' '),
    ])
  // `child-2` and `child-3` are in no workspace either, but subagents get no row, so `loose`
  // stands alone at the end.
  expect(shown('default')).toEqual([
    ['w', 4, true, 'blank pinned done parent'],
    ['empty', 0, false, ''],
    ['', 1, false, 'loose'],
  ])
  // `archived` comes after `parent` although it is newer (7 against 5), since a workspace keeps
  // its own order within a section.
  expect(shown('show')[0]).toEqual(['w', 5, true, 'blank pinned done parent archived'])
  // Groups without a match vanish under this filter. `w` still contains the current session, which
  // is judged by the listed ids and not by the visible rows.
  expect(shown('only')).toEqual([['w', 1, true, 'archived']])
  expect(() => shown('all' as never)).toThrow('unreachable variant: "all"')
  const [folded] = deriveGroups(sessions, rooms, rowState, statuses, { expandedGroups: new Set() })
  // A folded group has no rows but keeps its count.
  expect(folded).toMatchObject({ sessionCount: 4, expanded: false, sessions: [], label: 'Room w', cwd: '/w' })
})

test('a row says what goes on', () => {
  const rows = deriveFlat(sessions, sessionMemberIds(sessions), { ...rowState, archivedFilter: 'show' }, statuses)
  expect(rows.map(({ id }) => id)).toEqual(['blank', 'pinned', 'done', 'parent', 'archived', 'loose'])
  const byId = Object.fromEntries(rows.map((row) => [row.id, row]))
  expect(byId.done).toMatchObject({ completed: true, running: false })
  expect(byId.parent).toMatchObject({ running: true, runningSubagentCount: 2, pendingInteraction: 'question' })
  expect(byId.archived).toMatchObject({ archived: true, pinned: false })
  // The title loses its outer spaces, and a pending interaction of an unknown kind is left out.
  expect(byId.loose).toMatchObject({
    id: 'loose',
    title: 'Loose',
    blank: false,
    running: true,
    runningSubagentCount: 0,
    completed: false,
    pinned: false,
    archived: false,
    updatedAt: 0,
    cwd: '/home/me/notes/',
    pendingInteraction: undefined,
  })
  expect(byId.blank!.title).toBe('')
})

test('a search finds titles, workspaces and ids, then texts, each once', () => {
  const search = (query: string, limit = 9, found: string[] = []) => {
    const { items, hasMore } = deriveSearchResults({
      sessions,
      workspaces: rooms,
      query,
      archivedSessionIds: rowState.archivedSessionIds,
      archivedFilter: 'default',
      statuses,
      content: { items: found.map((sessionId) => ({ sessionId, snippet: `in ${sessionId}` })), hasMore: false },
      limit,
    })
    // Empty parts are dropped, so a hit without a snippet reads as `id|workspace`.
    return [items.map(({ id, workspace: room, snippet }) => [id, room, snippet].filter(Boolean).join('|')), hasMore]
  }
  expect(search('  ')).toEqual([[], false])
  // `loose` is in no workspace, so the last folder of its path serves as the label.
  expect(search('NOTES')).toEqual([['loose|notes'], false])
  expect(search('ＮＯＴＥＳ')).toEqual([['loose|notes'], false])
  // `blank` is in the same room and open, yet a search leaves out unwritten conversations.
  expect(search('room w')).toEqual([['done|Room w', 'parent|Room w', 'pinned|Room w'], false])
  // Three match and two fit, which sets `hasMore`.
  expect(search('room w', 2)).toEqual([['done|Room w', 'parent|Room w'], true])
  // `pinned` matches by id, so it comes first and takes its snippet from the host's hit; `blank`,
  // `archived` and `gone` are filtered out.
  expect(search('pin', 9, ['blank', 'archived', 'gone', 'done', 'pinned'])).toEqual([
    ['pinned|Room w|in pinned', 'done|Room w|in done'],
    false,
  ])
})

test('folders have the names that people know', () => {
  expect(['default-workspace', '默认工作区', 'Mine'].map((title) => workspaceDisplayTitle(title, 'Default'))).toEqual([
    'Default',
    'Default',
    'Mine',
  ])
  expect(['/a/b/', 'C:\\a\\b', '/', undefined].map(workspaceLabel)).toEqual(['b', 'b', '/', ''])
  const parents = ['/a', '/a/p', '/a/p/', 'C:\\w']
  // The deepest parent wins, a folder does not own itself, and `/a/pq` is not inside `/a/p`.
  // Slashes of either kind match, but the case of the drive letter counts.
  expect(['/a/p/q', '/a/pq', '/a/p', 'C:/w/x', 'c:/w/x'].map(owningParentFolder(parents))).toEqual([
    '/a/p',
    '/a',
    '/a',
    'C:\\w',
    undefined,
  ])
  // Only whole path segments count, so `/Users/ab` stays as it is; so do paths under a root home,
  // an unknown home or a Windows home.
  const short: [string, string | undefined, string][] = [
    ['/Users/a/', '/Users/a/', '~'],
    ['/Users/a/x', '/Users/a/', '~/x'],
    ['/Users/ab', '/Users/a', '/Users/ab'],
    ['/x', '/', '/x'],
    ['/x', undefined, '/x'],
    ['C:\\Users\\a\\x', 'C:\\Users\\a', 'C:\\Users\\a\\x'],
  ]
  for (const [path, home, shown] of short) expect(abbreviateHomePath(path, home)).toBe(shown)
})
