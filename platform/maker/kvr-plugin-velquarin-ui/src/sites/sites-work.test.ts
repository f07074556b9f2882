/*
 * Tests SitesWork without a page, against a host that is a function from wish to answer, put in
 * the place of `fetch`. Time is faked, since the work waits half a second between two questions
 * about progress. A test starts something, lets time pass through `note`, and looks at the note
 * that is left, at the wishes that were sent and at the calls to the surroundings. Actions and
 * help are run from the note itself, just as the page's buttons would do it.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LocalSite, SiteAnswer } from './sites-api.ts'
import { SitesWork } from './sites-work.ts'

/**
 * It is stopped, so opening it takes a start first, and it has no `git`, so the host knows it by
 * its folder.
 */
const SITE: LocalSite = {
  id: 'tea',
  name: 'Tea',
  root: '/sites/tea',
  url: 'http://127.0.0.1:4321/',
  runtime: { status: 'stopped', managed: false },
}

type Wish = Record<string, unknown> & { action: string }

/** The work of one account with a host that answers like this. */
function workWith(answer: (wish: Wish) => Partial<SiteAnswer>) {
  vi.useFakeTimers()
  const asked: string[] = []
  const request = vi.spyOn(globalThis, 'fetch').mockImplementation(async (_address, init) => {
    const wish = init?.body ? JSON.parse(String(init.body)) : { action: 'list' }
    // A wish is written down with its permit or token, if it has one: `start permit`, but plain
    // `start` for the first question.
    asked.push([wish.action, wish.preflightToken ?? wish.token].filter(Boolean).join(' '))
    return Response.json(answer(wish))
  })
  onTestFinished(() => {
    request.mockRestore()
    vi.useRealTimers()
  })
  const show = vi.fn(async () => undefined)
  const hide = vi.fn()
  const askAgent = vi.fn(async () => undefined)
  const work = new SitesWork('["acme","mei"]', { show, hide, save: vi.fn(), askAgent })
  // Half a second is the pause between two questions about progress, so one call leads past one
  // such question. `undefined` means that there is nothing left to say.
  const note = async (key = SITE.id) => {
    await vi.advanceTimersByTimeAsync(500)
    return work.notes.getSnapshot()[key]
  }
  return { work, note, show, hide, askAgent, asked }
}

test('a site that lacks packages gets them, is started and shown, and its newer editor is offered', async () => {
  const update = { installedVersion: '1.0.0', latestVersion: '1.1.0', offer: { token: 'newer' } }
  let isInstalled = false
  const { work, note, show, asked } = workWith(({ action, preflightToken }) => {
    if (action === 'install-dependencies') {
      isInstalled = true
      return { status: 'installed' }
    }
    if (action === 'update-editor') return { status: 'editor-updating' }
    if (action === 'editor-update-progress') return { status: 'editor-updated', installedVersion: '1.1.0' }
    const setup = {
      token: 'packages',
      root: SITE.root,
      projectName: 'tea',
      kind: 'install-project-dependencies' as const,
    }
    // The order matters: packages come before the permit, and without the permit the host just
    // tells how things stand. With it, a start is `ready` and an open gives the new address.
    if (!isInstalled) return { status: 'entry-preflight', state: 'setup', setup }
    if (!preflightToken) return { status: 'entry-preflight', state: 'update', token: 'permit', update }
    return action === 'start'
      ? { status: 'ready' }
      : { status: 'open', site: { ...SITE, url: 'http://127.0.0.1:4322/' } }
  })
  work.open(SITE)
  // The first call has made the site busy, so this one is ignored. `asked` shows a single `start`
  // before the install.
  work.open(SITE)
  const missing = await note()
  expect(missing).toMatchObject({ kind: 'told', say: 'install-project-dependencies', action: { label: 'install' } })
  missing!.action!.run()
  const newer = await note()
  expect(newer).toMatchObject({ say: 'editor.newer', values: { latest: '1.1.0' }, action: { label: 'update' } })
  expect(show).toHaveBeenCalledWith({ ...SITE, url: 'http://127.0.0.1:4322/' })
  // The first start meets the lack of packages. After the install the same wish is taken up again:
  // one start brings the permit, the next uses it, and the open takes it along without asking
  // anew.
  expect(asked).toEqual(['start', 'install-dependencies packages', 'start', 'start permit', 'open permit'])
  newer!.action!.run()
  // No time passes, just the answer that is due comes in. That shows the busy note before the
  // first question about progress.
  await vi.advanceTimersByTimeAsync(0)
  expect(work.notes.getSnapshot().tea).toMatchObject({
    kind: 'busy',
    say: 'editor.updating',
    action: { label: 'cancel' },
  })
  expect(await note()).toEqual({ kind: 'told', say: 'editor.updated', values: { installed: '1.1.0' } })
})

test('what keeps a site closed is told in the words of the host, and to an agent', async () => {
  const message = '存在未解决的冲突。'
  // Without a token there is no second question. The answer is neither `ready` nor `open`, so its
  // message becomes the refusal.
  const { work, note, show, askAgent } = workWith(() => ({ status: 'entry-preflight', state: 'blocked', message }))
  work.start(SITE)
  const refusal = await note()
  expect(refusal).toMatchObject({ kind: 'refused', words: message })
  // The agent can't be had the first time. The new refusal says why, and its help must still pass
  // on the first context: the last call below has the host's message and not `No model.`
  askAgent.mockRejectedValueOnce(new Error('No model.'))
  refusal!.help!()
  const unheard = await note()
  expect(unheard).toMatchObject({ kind: 'refused', words: 'No model.' })
  unheard!.help!()
  expect(await note()).toBeUndefined()
  expect(askAgent).toHaveBeenLastCalledWith(SITE.root, { operation: 'start', message })
  expect(show).not.toHaveBeenCalled()
})

test('an install that fails says why, and an agent can go on from there', async () => {
  const setup = {
    token: 'packages',
    root: SITE.root,
    projectName: 'tea',
    kind: 'install-project-dependencies' as const,
  }
  const message = 'The package tea cannot be found.'
  // The offer of packages counts more than the status `invalid`, so the user is offered an install
  // instead of a refusal.
  const { work, note, askAgent } = workWith(({ action }) =>
    action === 'add' ? { status: 'invalid', setup } : { status: 'install-failed', message },
  )
  work.add()
  ;(await note('add'))!.action!.run()
  const refusal = await note('add')
  expect(refusal).toMatchObject({ kind: 'refused', words: message })
  refusal!.help!()
  await note('add')
  // The folder comes from the offer, as a project that is just being added has no site yet.
  expect(askAgent).toHaveBeenCalledExactlyOnceWith(SITE.root, { operation: 'dependencies', message })
})

test('a folder that is chosen for a site which has lost its own takes its place, unless nothing was chosen', async () => {
  const lost = { ...SITE, directoryExists: false }
  let status = 'cancelled'
  const { work, note, asked } = workWith(({ action }) => (action === 'list' ? { sites: [lost] } : { status }))
  // Nothing was chosen, so the lost site must stay: neither `list` nor `remove` is asked.
  work.add(lost)
  await note()
  status = 'ready'
  // A site with a repository is known again by that, so its old entry isn't removed here either.
  work.add({ ...lost, git: { remoteUrl: '', branch: 'main', access: 'current' } })
  await note()
  expect(asked).toEqual(['add', 'add'])
  work.add(lost)
  expect(await note()).toBeUndefined()
  // Before it removes the entry, the work looks whether the list still has it with its folder
  // gone.
  expect(asked.slice(2)).toEqual(['add', 'list', 'remove'])
})

test('a site that was stopped is shown no longer', async () => {
  const { work, note, hide, asked } = workWith(() => ({ status: 'ready' }))
  work.stop(SITE)
  expect(await note()).toBeUndefined()
  expect(asked).toEqual(['stop'])
  expect(hide).toHaveBeenCalledWith(SITE.root)
})

test('a new site says how far it is, and can be tried again', async () => {
  // One answer for each request, in this order: the creation, two questions about progress, and
  // the second attempt.
  const answers: Partial<SiteAnswer>[] = [
    { status: 'creating', stage: 'toolkit' },
    { status: 'creating', stage: 'dependencies', root: '/sites/Tea' },
    { status: 'create-failed', message: '没有网络。', retryable: true },
    { status: 'created' },
  ]
  const { work, note, asked } = workWith(() => answers.shift()!)
  work.create({ token: 'folder', name: 'Tea', settings: {} as never })
  // Brings in the answer to the creation alone. Each `note` after it takes the next one from the
  // row.
  await vi.advanceTimersByTimeAsync(0)
  expect(work.notes.getSnapshot().folder).toMatchObject({ kind: 'busy', title: 'Tea', say: 'stage.toolkit' })
  expect(await note('folder')).toMatchObject({ say: 'stage.dependencies', root: '/sites/Tea' })
  const failed = await note('folder')
  expect(failed).toMatchObject({ kind: 'refused', title: 'Tea', words: '没有网络。', action: { label: 'retry' } })
  // A retry begins a new creation under the same key, so the note of the failure gives way to it.
  failed!.action!.run()
  expect(await note('folder')).toBeUndefined()
  expect(asked).toEqual(['create', 'project', 'project', 'create'].map((name) => expect.stringMatching(`^${name}`)))
})

test('a start says nothing of an editor that the site can’t have, and whoever asks for one hears why', async () => {
  // There is a newer version but no `offer`. A start keeps quiet about that, while a check tells
  // the reason.
  const update = { installedVersion: '1.0.0', latestVersion: '1.1.0', blockedReason: '请手动更新。' }
  const setup = { token: 'packages', root: SITE.root, projectName: 'tea', kind: 'sync-project-dependencies' as const }
  let isPending = true
  const { work, note } = workWith(({ action, preflightToken }) => {
    if (action === 'install-dependencies') {
      isPending = false
      return { status: 'installed' }
    }
    if (action === 'check-editor-update') return { status: 'editor-update', ...(isPending ? { setup } : { update }) }
    return preflightToken
      ? { status: 'ready' }
      : { status: 'entry-preflight', state: 'update', token: 'permit', update }
  })
  work.start(SITE)
  expect(await note()).toBeUndefined()
  work.checkEditor(SITE)
  const missing = await note()
  expect(missing).toMatchObject({ say: 'install-project-dependencies' })
  // Once the packages are there, the check that they had held up runs again by itself and now gets
  // the update.
  missing!.action!.run()
  expect(await note()).toEqual({ kind: 'refused', words: '请手动更新。' })
})

// The first issue that isn't about packages wins: in the first row `astro-not-installed` is passed
// over for the package manager. Without a `package.json` there is nothing to work on, so that
// refusal has no help.
test.each([
  [['astro-not-installed', 'unsupported-package-manager'], 'issue.manager', true],
  [['unsupported-astro-version'], 'issue.framework', true],
  [['missing-package-json'], 'issue.project', false],
])(
  'a folder that is no site is told the true reason, and sent to an agent if that can help: %o',
  async (issues, say, helped) => {
    const { work, note, askAgent } = workWith(() => ({ status: 'invalid', root: '/shop', issues }))
    work.add()
    const refusal = await note('add')
    expect(refusal).toMatchObject({ kind: 'refused', say })
    refusal!.help?.()
    await note('add')
    // The host gave no words, so the name of the text goes to the agent as the message.
    expect(askAgent.mock.calls).toEqual(helped ? [['/shop', { operation: 'dependencies', message: say }]] : [])
  },
)

test('a new site that gets no folder says why, and one that has its folder is on its way', async () => {
  const answers: Partial<SiteAnswer>[] = [
    { status: 'creating' },
    { status: 'create-failed', message: '已有同名文件夹。' },
    { status: 'creating', root: '/sites/Tea' },
    { status: 'created' },
  ]
  const { work, note } = workWith(() => answers.shift()!)
  const create = () => work.create({ token: 'folder', name: 'Tea', settings: {} as never })
  // Not awaited yet: it settles after a question about progress, and the faked time for that
  // passes in `note`.
  const refused = create()
  await note()
  expect(await refused).toBe('已有同名文件夹。')
  // Settles with the first answer, which has a root, although the site is still in the making. No
  // time needs to pass.
  expect(await create()).toBeUndefined()
  // Lets the last answer be fetched, so that the creation ends within the test.
  await note()
})
