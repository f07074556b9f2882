/*
 * Puts a small script in the place of the outside program, so that the runtime runs real processes
 * without a browser. The script answers from a table keyed by how a command begins and logs what
 * it was called with; the tests check what the runtime returns as well as that log. Steps within a
 * test build on each other, as pages, snapshots and table entries carry over.
 */
import { readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { createTabwrightRuntime, isTabwrightUnavailable, resolveTabwrightCommand } from './tabwright.ts'
import { parseSnapshotText } from './tabwright-snapshot.ts'
import { type ToolAnswer, testTabwright } from './test-tabwright.ts'

/**
 * Payloads come inside `data`, inside `result` or bare; the answers in these tests use all three.
 */
const READY = { ok: true, data: { browsers: [{ browser_name: 'Chrome' }], protocol_version: '1.6' } }
const PAGE = 'https://example.com/'

/**
 * Keys are beginnings of command lines, and the longest that fits wins. What a test passes in
 * replaces the default of the same key; a command without an entry is answered with `{ ok: true
 * }`.
 */
function connected(answers: Record<string, ToolAnswer> = {}) {
  const tool = testTabwright({
    status: READY,
    'session start': { data: { session_id: 's1', browser_instance_id: 'b1' } },
    'navigate --session s1': { result: { final_url: `${PAGE}home`, title: 'Home' } },
    'cooperate sync': {
      context_id: 'c1',
      observation_id: 'o1',
      observation: { text: '@e1 button "Save"\n@e2 textbox Name' },
    },
    ...answers,
  })
  return { tool, runtime: createTabwrightRuntime({ command: tool.command, waitPollMs: 50 }) }
}

test('a conversation opens a page of the user’s browser, reads it and acts on what it has read', async () => {
  const { tool, runtime } = connected()
  const state = await runtime.open('talk', PAGE, undefined, 'edge')
  // The session starts at generation 0 and the navigation makes it 1. The address is the
  // `final_url` of the answer, not the one asked for, and the browser instance is kept from the
  // start of the session.
  expect(state).toEqual({
    provider: 'tabwright',
    sessionId: 's1',
    ownerSessionId: 'talk',
    owner: 'talk',
    browserInstanceId: 'b1',
    status: 'ready',
    loading: false,
    crashed: false,
    generation: 1,
    url: `${PAGE}home`,
    title: 'Home',
  })
  // Nothing has been read yet, so the click is refused before the tool is run.
  await expect(runtime.click('s1', '@e1', 'talk')).rejects.toMatchObject({ code: 'BROWSER_STALE_SNAPSHOT' })
  // Generation 1 becomes 2, hence `s1:2`. The title stays from the navigation, as this answer
  // names none, and the text it holds spares a separate `snapshot` command.
  expect(await runtime.snapshot('s1', 'talk')).toMatchObject({
    snapshotId: 's1:2',
    title: 'Home',
    nodes: [
      { ref: '@e1', role: 'button', name: 'Save' },
      { ref: '@e2', role: 'textbox', name: 'Name' },
    ],
  })
  await runtime.click('s1', '@e1', 'talk')
  await runtime.fill('s1', '@e2', '--json "x"', 'talk')
  await runtime.press('s1', 'Enter', '@e2', 'talk')
  await runtime.press('s1', 'Tab', undefined, 'talk')
  await expect(runtime.click('s1', '@e3', 'talk')).rejects.toMatchObject({ code: 'BROWSER_STALE_SNAPSHOT' })
  // Neither of the refused clicks is here. The fill keeps `--json "x"` as its value although it
  // looks like an option.
  expect(tool.calls()).toEqual([
    'status',
    'session start --browser edge',
    `navigate --session s1 ${PAGE}`,
    'cooperate sync --session s1',
    'click --session s1 --context c1 @e1',
    'fill --session s1 --context c1 --value --json "x" @e2',
    'press --session s1 --context c1 --ref @e2 Enter',
    'press --session s1 --context c1 --observation o1 Tab',
  ])

  tool.answer({ observe: { text: 'Saved', title: 'Done' } })
  expect(await runtime.wait('s1', 'Saved', undefined, 'talk')).toMatchObject({ generation: 2, title: 'Done' })
  // The generation is still 2, but the wait has dropped the snapshot.
  await expect(runtime.click('s1', '@e1', 'talk')).rejects.toMatchObject({ code: 'BROWSER_STALE_SNAPSHOT' })
  await expect(runtime.wait('s1', 'Lost', 0, 'talk')).rejects.toMatchObject({ code: 'BROWSER_WAIT_TIMEOUT' })

  await expect(runtime.close('s1', 'other')).rejects.toMatchObject({ code: 'BROWSER_SESSION_FORBIDDEN' })
  runtime.closeOwner('talk')
  // The stop is logged before the session is removed, so each is waited for on its own.
  await vi.waitFor(() => expect(tool.calls()).toContain('session stop s1'))
  await vi.waitFor(() => expect(runtime.snapshot('s1', 'talk')).rejects.toThrow('Unknown Tabwright session: s1'))
})

test('a picture of the page passes through a file for this user alone, which is gone afterwards', async () => {
  const pictures = () => readdirSync(tmpdir()).filter((name) => name.startsWith('kvr-tabwright-'))
  const before = pictures()
  const { tool, runtime } = connected()
  await runtime.open('talk', PAGE)
  // The script writes the file's mode in octal: 600 shows that the file was already private when
  // the tool filled it.
  expect(Buffer.from(await runtime.screenshot('s1', 'talk'), 'base64').toString()).toBe('picture 600')
  tool.answer({ screenshot: { path: '/etc/passwd' } })
  await expect(runtime.screenshot('s1', 'talk')).rejects.toMatchObject({ code: 'TABWRIGHT_INVALID_SCREENSHOT_PATH' })
  expect(pictures()).toEqual(before)
})

test('a page that can’t be opened leaves no session behind, also when the caller has given up', async () => {
  const { tool, runtime } = connected({ 'navigate --session s1': 'hangs' })
  const cancelled = new AbortController()
  const opening = runtime.open('talk', PAGE, cancelled.signal)
  // Only once the navigation is logged does the abort meet a running command and a session that
  // has to be stopped.
  await vi.waitFor(() => expect(tool.calls().join()).toContain('navigate'))
  cancelled.abort()
  await expect(opening).rejects.toMatchObject({ name: 'AbortError' })
  expect(tool.calls().at(-1)).toBe('session stop s1')
  await expect(runtime.close('s1', 'talk')).rejects.toMatchObject({ code: 'BROWSER_SESSION_NOT_FOUND' })
  await expect(runtime.open('talk', 'file:///etc/passwd')).rejects.toMatchObject({ code: 'BROWSER_INVALID_URL' })
  await expect(runtime.open('talk', PAGE, cancelled.signal)).rejects.toMatchObject({ name: 'AbortError' })
})

// 1.5 is a mismatch, while 1.5.1 with as few browsers is only told that none is connected. A
// skewed browser with protocol 2.0 still counts as ready, with a note in the reason.
test.for<[ToolAnswer, string, string | RegExp]>([
  [READY, 'READY', 'Tabwright is ready.'],
  [{ browsers: [{ version_skew: true }], protocol_version: '2.0' }, 'READY', /protocol-skew/],
  [{ browsers: [], protocol_version: '1.5' }, 'VERSION_MISMATCH', /协议为 1\.5。/],
  [{ browsers: [], protocol_version: '1.5.1' }, 'BROWSER_NOT_CONNECTED', /no supported browser is connected/],
  [{ version_skew_browsers: [{}] }, 'VERSION_MISMATCH', /protocol is incompatible/],
  [{ exit: 5 }, 'VERSION_MISMATCH', /versions are incompatible/],
  [{ exit: 1, stderr: 'there is no browser that is connected' }, 'BROWSER_NOT_CONNECTED', /is connected/],
  [{ exit: 0, stdout: 'usage: twk' }, 'VERSION_MISMATCH', /incompatible status response/],
  [{ ok: false, error: { message: 'The service is busy' } }, 'UNAVAILABLE', 'The service is busy'],
  [{ exit: 3, stdout: '{}', stderr: 'broken\n' }, 'UNAVAILABLE', 'broken'],
])('the status %j means %s', async ([status, availability, reason]) => {
  const { runtime } = connected({ status })
  const probe = await runtime.probe()
  expect(probe).toMatchObject({ availability, reason: expect.stringMatching(reason) })
  if (availability === 'READY') return
  const error = await runtime.open('talk', PAGE).catch((failure) => failure)
  expect(isTabwrightUnavailable(error)).toBe(true)
  expect(error).toMatchObject({ code: `TABWRIGHT_${availability}`, message: probe.reason })
})

test('the tool is looked for where it may be', () => {
  const folder = testFolder({ twk: '', 'home/tabwright/bin/twk': '' })
  const home = path.join(folder, 'home')
  const find = (environment: NodeJS.ProcessEnv, resources?: string) =>
    resolveTabwrightCommand({ HOME: folder, ...environment }, resources, 'linux', 'x64')
  expect(find({ VLQ_TABWRIGHT_COMMAND: ' /my/twk ', TABWRIGHT_COMMAND: '/other' })).toBe('/my/twk')
  // A blank setting counts as none; the copy in the resources is then taken, not
  // `TABWRIGHT_COMMAND`.
  expect(find({ VLQ_TABWRIGHT_COMMAND: ' ', TABWRIGHT_COMMAND: '/other' }, '/app')).toBe('/app/tabwright/x64/twk')
  expect(find({ KVR_HOME: home, PATH: folder })).toBe(path.join(home, 'tabwright/bin/twk'))
  // Nothing is found under the home or in `/none`, and the quotes around the last folder are taken
  // off.
  expect(find({ KVR_HOME: '/nowhere', PATH: `/none:"${folder}"` })).toBe(path.join(folder, 'twk'))
  const findOnWindows = (environment: NodeJS.ProcessEnv) =>
    resolveTabwrightCommand(environment, undefined, 'win32', 'x64')
  expect(findOnWindows({ KVR_HOME: 'C:\\home' })).toBe('C:\\home\\tabwright\\bin\\twk.exe')
  expect(findOnWindows({})).toBe('twk.exe')
})

test('a tool that is missing or can’t be started is told, so that agents go on without it', async () => {
  const folder = testFolder({ forbidden: '' })
  for (const [name, availability, reason] of [
    ['none', 'CLI_MISSING', 'is not installed'],
    ['forbidden', 'UNAVAILABLE', 'EACCES'],
  ] as const) {
    const runtime = createTabwrightRuntime({ command: path.join(folder, name) })
    const error = await runtime.open('talk', PAGE).catch((failure) => failure)
    expect(isTabwrightUnavailable(error)).toBe(true)
    expect(error).toMatchObject({ probe: { availability, browsers: [] }, message: expect.stringContaining(reason) })
  }
})

test('what a page shows is read line by line', () => {
  const text = '\n  @e1 [menu item] "File"\n@e2\n@e3 Search\n- @e4 button\n@e1 link again\n@e5\tlink\t "a" or "b"\u2028'
  expect(parseSnapshotText(text)).toEqual([
    { ref: '@e1', role: 'menu item', name: 'File' },
    { ref: '@e2', role: 'unknown', name: '' },
    { ref: '@e3', role: 'Search', name: '' },
    { ref: '@e5', role: 'link', name: 'a" or "b' },
  ])
})
