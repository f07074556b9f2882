/*
 * Runs the updater on real temporary folders, with a host that writes what happens into `events`
 * and reads clock, account and server status from `state`. The usual course is to take an offer,
 * begin it by its token, and wait until the site is no longer busy before reading the last
 * progress. The order of `events` matters as much as the message: it shows whether the server was
 * touched, and that the reservation and the hold were given back.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import type { LocalSiteRuntime } from '../site.ts'
import type { SiteEditorUpdateInfo } from './newer-version.ts'
import { EDITOR_MANIFEST, EDITOR_UPDATE, editorSite, playPackageManager } from './test-editor.ts'
import { type SiteEditorUpdateHost, SiteEditorUpdater } from './updates.ts'

/** A site whose server runs, with what happens to it in `events`. */
function updaterOf(host: Partial<SiteEditorUpdateHost> = {}, declaredSpec = '^1.0.0') {
  const root = testFolder(editorSite('npm', declaredSpec))
  const site = { id: 'site', name: 'site', root, port: 1, url: '', addedAt: '' }
  const events: string[] = []
  // The host reads these values at each call, so a test can change them between an offer and its
  // beginning, or while an update runs.
  const state = {
    now: 0,
    owner: 'me' as string | undefined,
    status: 'running' as LocalSiteRuntime['status'],
    // Replaced by the updater's listener while an update watches the account; otherwise calling it
    // does nothing.
    tellOwner: () => {},
  }
  const turn = (status: LocalSiteRuntime['status']) => {
    events.push(status)
    state.status = status
  }
  const snapshot = () => ({ status: state.status, managed: state.status !== 'external-running' })
  const updater = new SiteEditorUpdater(
    {
      installed: async () => void events.push('installed'),
      owner: () => state.owner,
      watchOwner(listener) {
        state.tellOwner = listener
        return () => (state.tellOwner = () => undefined)
      },
      // Only the giving back is recorded, not the taking. An update refused before it holds the
      // project therefore leaves no event at all.
      hold: () => () => void events.push('let go'),
      site: async () => site,
      reserve: async () => () => void events.push('free'),
      stop: async () => turn('stopped'),
      async start() {
        turn('running')
        return snapshot()
      },
      snapshot,
      run: playPackageManager,
      ...host,
    },
    () => state.now,
  )
  const update: SiteEditorUpdateInfo = { ...EDITOR_UPDATE, declaredSpec }
  // Gives `undefined` for a blocked offer; tests that expect a reason call `updater.offer`
  // directly.
  const offer = async () => (await updater.offer(root, update)).offer!
  const ended = async (token: string, attempt = 'one') => {
    // `begin` returns while the work goes on, so the end has to be polled. Progress read earlier
    // would show a stage in between.
    await vi.waitFor(() => expect(updater.busy(root)).toBe(false), { interval: 5 })
    return updater.progress(root, token, attempt)
  }
  // Reads the disk rather than the progress, to show what is really installed.
  const version = () => JSON.parse(readFileSync(path.join(root, EDITOR_MANIFEST), 'utf8')).version
  return { root, updater, update, events, state, offer, ended, version }
}

test('a confirmed update stops the site, installs, and starts it again', async () => {
  const { root, updater, update, events, offer, ended } = updaterOf()
  const { token, ...rest } = await offer()
  // 32 random bytes are 256 bits, which take 43 base64url characters without padding.
  // `nextDeclaredSpec` is absent because `^1.0.0` can stay in the manifest.
  expect([token, rest]).toEqual([expect.stringMatching(/^[\w-]{43}$/), { packageManager: 'npm' }])
  expect(updater.begin(root, token, 'one')).toMatchObject({ status: 'editor-updating', stage: 'checking' })
  // Beginning the same attempt again answers the running job instead of starting another. Attempt
  // `two` has the right token but does not own the job, so it learns nothing of it.
  expect(updater.begin(root, token, 'one')).toMatchObject({ status: 'editor-updating' })
  expect(updater.begin(root, token, 'two').message).toBe('找不到此更新任务，请重新检查项目状态。')
  expect(await updater.offer(root, update)).toEqual({
    ...update,
    blockedReason: '此站点正在更新，请等待当前操作完成。',
  })
  expect(await ended(token)).toMatchObject({
    status: 'editor-updated',
    stage: 'done',
    message: '已更新到 1.1.0。',
    installedVersion: '1.1.0',
    runtime: { status: 'running' },
  })
  // `free` comes from the end of the update itself, and `let go` only after it has settled, so the
  // project is held longer than the site.
  expect(events).toEqual(['stopped', 'installed', 'running', 'free', 'let go'])
})

// The site declares `~1.0.0`, so the offer asks for a confirmed `1.1.0`, which no row passes to
// `begin`. The row that prepares nothing fails on exactly that; the others are refused by an
// earlier check. The clock goes one millisecond past ten minutes, because an offer still holds at
// the very moment it expires.
test.each<[message: string, prepare: (given: ReturnType<typeof updaterOf>, token: string) => unknown]>([
  ['更新已取消。', ({ updater, root }, token) => updater.cancel(root, token, 'one')],
  ['更新确认已过期，请重新进入站点检查版本。', ({ state }) => (state.now = 10 * 60_000 + 1)],
  ['登录账户已变化，请重新检查更新。', ({ state }) => (state.owner = 'other')],
  ['请先明确确认 package.json 的新版本声明，再执行更新。', () => undefined],
  ['更新确认已过期，请重新进入站点检查版本。', ({ updater }) => updater.close()],
])('an update does not begin: %s', async (message, prepare) => {
  const given = updaterOf({}, '~1.0.0')
  const { token, nextDeclaredSpec } = await given.offer()
  expect(nextDeclaredSpec).toBe('1.1.0')
  await prepare(given, token)
  expect(given.updater.begin(given.root, token, 'one')).toMatchObject({ status: 'editor-update-failed', message })
  expect(given.events).toEqual([])
})

test.each<[message: string, status: LocalSiteRuntime['status']]>([
  ['站点由外部进程运行，请手动停止后再更新。', 'external-running'],
  ['站点正在启动或停止，请稍后再更新。', 'starting'],
])('a server that is not ours to stop stays: %s', async (message, status) => {
  const { root, updater, events, state, offer, ended, version } = updaterOf()
  state.status = status
  const { token } = await offer()
  updater.begin(root, token, 'one')
  expect(await ended(token)).toMatchObject({ status: 'editor-update-failed', message, runtime: { status } })
  // The status is looked at only after the reservation, so both releases appear, but nothing was
  // stopped or installed.
  expect([events, version()]).toEqual([['free', 'let go'], '1.0.0'])
})

test('a project that has changed since the offer is left alone, and a stopped site stays stopped', async () => {
  const { root, updater, events, state, offer, ended } = updaterOf()
  state.status = 'stopped'
  // Both offers see 1.0.0. The first update installs 1.1.0, so the second look at the project
  // refuses the second offer.
  const [first, second] = [await offer(), await offer()]
  updater.begin(root, first.token, 'one')
  await ended(first.token)
  updater.begin(root, second.token, 'one')
  expect((await ended(second.token)).message).toBe('编辑器安装版本已变化，请重新检查更新。')
  // There is no `stopped` or `running`: only a site that the update itself has stopped is started
  // again.
  expect(events).toEqual(['installed', 'free', 'let go', 'free', 'let go'])
})

test('an account that leaves ends its update, and a closing application waits until all is taken back', async () => {
  for (const end of ['owner', 'close', 'cancel'] as const) {
    // Lets the test interfere only once the command in the site's own folder has begun and left a
    // half-written manifest. Commands in other folders run to their end.
    const begun = Promise.withResolvers<void>()
    const { root, updater, events, state, offer, ended, version } = updaterOf({
      async run(manager, folder, args, signal) {
        if (folder !== root) return await playPackageManager(manager, folder, args)
        writeFiles(root, { [EDITOR_MANIFEST]: { version: 'half' } })
        begun.resolve()
        await new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
      },
    })
    const { token } = await offer()
    updater.begin(root, token, 'one')
    await begun.promise
    if (end === 'owner') {
      // The account has to change before the listener is told, since the listener compares the
      // current owner with that of the offer.
      state.owner = undefined
      state.tellOwner()
    }
    if (end === 'close') await updater.close()
    if (end === 'cancel') expect(updater.cancel(root, token, 'one').message).toContain('正在取消更新')
    expect(await ended(token)).toMatchObject({ message: '更新已取消。 原依赖和项目文件已保留。' })
    // Only a cancellation by the user restarts the server. After a change of account or on
    // closing, it stays stopped, but 1.0.0 is back in each case.
    expect([version(), events]).toEqual([
      '1.0.0',
      ['stopped', ...(end === 'cancel' ? ['running'] : []), 'free', 'let go'],
    ])
  }
})

test('there are at most 64 offers, until some expire', async () => {
  const { root, updater, update, state, offer } = updaterOf()
  for (let count = 0; count < 64; count++) await offer()
  expect((await updater.offer(root, update)).blockedReason).toBe('更新请求过多，请稍后重试。')
  // All 64 offers expire at 600000, so one millisecond later the next call clears them before it
  // counts.
  state.now = 10 * 60_000 + 1
  expect(await offer()).toBeDefined()
  state.owner = undefined
  expect((await updater.offer(root, update)).blockedReason).toBe('请先登录再确认更新。')
})
