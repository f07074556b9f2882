/*
 * Runs the sites page and the cloud dialog in a browser, with a real SitesWork behind them and
 * `fetch` replaced by a small host. In the tests of the page, a request with a body is a wish and
 * one without is a call for the list. They change the host's data while the page is up and wait
 * until it shows them, be it by the page's timed refresh or after some work has ended. The work is
 * made outside React, so a test can take the page away and draw it again with the same notes.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { CloudSitesDialog } from './cloud-sites-dialog.tsx'
import { SiteSaves } from './site-saves.ts'
import { sites } from './sites-page.tsx'
import { SitesWork } from './sites-work.ts'
import { WayOnline } from './way-online.ts'

/**
 * The given surroundings are spread last, so a test can put in a mock of its own that it wants to
 * look at.
 */
const workWith = (surroundings = {}) =>
  new SitesWork('["acme","mei"]', {
    show: vi.fn(),
    hide: vi.fn(),
    save: vi.fn(),
    askAgent: vi.fn(),
    ...surroundings,
  })
const site = (name: string) => ({ id: name, name, root: `/sites/${name}`, runtime: { status: 'stopped' } })

test('a new site is seen in the list once, from its making on', async () => {
  const listed = Array.from({ length: 40 }, (_, index) => site(`old-${index}`))
  let answer: object = { status: 'creating', stage: 'starting', root: '/sites/Tea' }
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    // `listed` and `answer` are read when a request comes in, so what the test changes later
    // arrives with the next one.
    return Response.json(body ? answer : { sites: listed })
  })
  const element = document.body.appendChild(document.createElement('div'))
  element.style.height = '400px'
  const root = createRoot(element)
  // The page goes first: its refresh timer would otherwise reach the real `fetch` once the mock is
  // taken away.
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const work = workWith()
  const { Panel } = sites
  root.render(
    <Panel
      t={(key: string) => key}
      close={vi.fn()}
      work={work}
      online={new WayOnline(new SiteSaves({} as PageContext), { isMissing: () => false, setUp: vi.fn() })}
    />,
  )
  // Clicking the last of the 40 rows scrolls down to it, so the new site has to come into view
  // from there.
  await page.getByText('old-39', { exact: true }).click()

  // The host lists the folder before the site is ready. As soon as the note has the same root,
  // `/sites/Tea`, the page leaves the listed site out, so that Tea has no second row.
  listed.unshift(site('Tea'))
  work.create({ token: 'folder', name: 'Tea', settings: {} as never })
  await expect.element(page.getByText('stage.starting')).toBeInViewport()
  await expect.element(page.getByRole('button', { name: 'open: old-0' })).toBeVisible()
  expect(page.getByRole('button', { name: 'open: Tea' }).query()).toBeNull()
  // The next question about progress gets this. The note goes, the number of busy ones falls from
  // 1 to 0, and the site's own row takes the place of the note.
  answer = { status: 'created' }
  await expect.element(page.getByRole('button', { name: 'open: Tea' })).toBeVisible()
  expect(page.getByText('Tea', { exact: true }).elements()).toHaveLength(1)
})

test('a conflict leads to the save also after the page was left, and an interrupted exchange of packages has its way out', async () => {
  const git = { remoteUrl: '', branch: 'main', access: 'current', owner: { siteId: 's' } }
  const tea = { ...site('Tea'), git, recovery: undefined as string | undefined }
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    const { action } = body ? JSON.parse(String(body)) : { action: 'list' }
    if (action === 'list') return Response.json({ sites: [{ ...tea }] })
    // No other wish clears the mark, so opening the site further down has to leave the way out in
    // place.
    if (action === 'recover-packages') tea.recovery = undefined
    const conflict = { status: 'error', message: 'Both have changed.', integrationRoot: tea.root }
    return Response.json(action === 'maintain' ? conflict : { status: 'ready', task: null })
  })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const save = vi.fn()
  const work = workWith({ save })
  const online = new WayOnline(new SiteSaves({} as PageContext), { isMissing: () => false, setUp: vi.fn() })
  const { Panel } = sites
  const draw = () => root.render(<Panel t={(key: string) => key} close={vi.fn()} work={work} online={online} />)
  draw()
  await page.getByRole('button', { name: 'more: Tea' }).click()
  await page.getByRole('menuitem', { name: 'pull' }).click()
  await expect.element(page.getByText('Both have changed.')).toBeVisible()
  // The note is kept by `work` and not by the panel, so it is there again once the same work is
  // drawn anew.
  root.render(null)
  await expect.element(page.getByText('Tea', { exact: true })).not.toBeInTheDocument()
  draw()
  await page.getByRole('button', { name: 'save', exact: true }).click()
  expect(save).toHaveBeenCalledWith(expect.objectContaining({ root: '/sites/Tea' }))
  await expect.element(page.getByText('Both have changed.')).not.toBeInTheDocument()

  // No wish goes with this change, so it reaches the page by the timed refresh of the list.
  tea.recovery = 'restore'
  await expect.element(page.getByText('recover.restore')).toBeVisible()
  // The host's refusal says nothing more.
  await page.getByRole('button', { name: 'open: Tea' }).click()
  await expect.element(page.getByText('recover.restore')).toBeVisible()
  await page.getByRole('button', { name: 'recover.back' }).click()
  await expect.element(page.getByText('recover.restore')).not.toBeInTheDocument()

  // Its folder goes while its server runs, and comes back.
  const runtime = { status: 'failed', message: 'local site folder has gone' }
  // The host's message has the word in it too, hence the exact match for the text's name below.
  Object.assign(tea, { runtime, directoryExists: false })
  await expect.element(page.getByText('gone', { exact: true })).toBeVisible()
  // JSON drops the undefined key. The runtime still says `failed` with its old message, and
  // neither of them may stay on the page.
  Object.assign(tea, { directoryExists: undefined })
  await expect.element(page.getByText(/gone|state\.failed/)).not.toBeInTheDocument()
})

test('among many sites of the cloud the wanted one is found by its name', async () => {
  const cloud = Array.from({ length: 40 }, (_, at) => ({ siteId: `${at}`, name: `Shop ${at}`, repoUrl: `/${at}` }))
  const request = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ sites: cloud }))
  const element = document.body.appendChild(document.createElement('div'))
  const root = createRoot(element)
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const work = workWith()
  root.render(<CloudSitesDialog t={(key: string) => key} work={work} local={[]} close={vi.fn()} />)
  await expect.element(page.getByLabelText('search')).toHaveFocus()
  // The field has the focus already, so the keys go there. Small letters must find `Shop 31`, the
  // one name among `Shop 0` to `Shop 39` that fits.
  await userEvent.keyboard('shop 31')
  await expect.poll(() => page.getByRole('listitem').elements().length).toBe(1)
  await expect.element(page.getByRole('button', { name: 'cloud.get: Shop 31' })).toBeVisible()
})
