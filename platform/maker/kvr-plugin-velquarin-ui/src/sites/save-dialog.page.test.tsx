import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ComponentType } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { SaveDialog, SaveWords } from './save-dialog.tsx'
import { saveTexts } from './save-texts.ts'
import { SiteSaves } from './site-saves.ts'
import type { LocalSite } from './sites-api.ts'

const SITE = { id: 'tea', name: 'Tea', root: '/sites/tea', url: '' } as LocalSite
const t = (key: string) => (saveTexts.en as Record<string, string>)[key] ?? key

/** The dialog before a host that answers by action. Its site has one conversation, beside an archived one. */
function show(answers: Record<string, object>) {
  const wishes: Record<string, unknown>[] = []
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    const wish = JSON.parse(String(body))
    wishes.push(wish)
    return Response.json(answers[wish.action] ?? { task: null })
  })
  const held: string[] = []
  const shown: { panel: string | null } = { panel: 'sites' }
  const openSession = vi.fn(() => {
    shown.panel = null
  })
  const inFolder = { cwd: SITE.root, retainedBy: {} }
  const services = {
    workspaces: {
      create: async ({ path }: { path: string }) => ({ workspaceId: 'w', path, sessionIds: ['old', 'talk'] }),
      list: { getSnapshot: () => ({ archivedSessionIds: ['old'] }) },
    },
    sessions: {
      list: { getSnapshot: () => ({ ids: ['old', 'talk'], byId: { old: inFolder, talk: inFolder } }) },
      retain(sessionId: string) {
        held.push(sessionId)
        return { sessionId, ready: Promise.resolve(), release: () => held.splice(held.indexOf(sessionId), 1) }
      },
    },
    uiWorkspace: { openSession },
    layout: { panelInfo: { getSnapshot: () => ({ activePanelId: shown.panel }) }, selectPanel: vi.fn() },
    locale: { bind: () => (key: string) => (key === 'title' ? 'Sites' : t(key)) },
    slots: {
      inject: (_name: string, register: () => () => void) => register(),
      register(_options: object, Notice: ComponentType) {
        const overlay = createRoot(document.body.appendChild(document.createElement('div')))
        overlay.render(<Notice />)
        onTestFinished(() => overlay.unmount())
        return () => overlay.render(null)
      },
    },
  }
  const saves = new SiteSaves(services as unknown as PageContext)
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const draw = (isOpen: boolean) =>
    root.render(
      <>
        <SaveWords t={t} root={SITE.root} saves={saves} />
        {isOpen && <SaveDialog t={t} site={SITE} saves={saves} close={() => draw(false)} />}
      </>,
    )
  draw(true)
  return { answers, wishes, held, openSession, draw, saves }
}

const dialog = page.getByRole('dialog', { name: 'Save “{name}”' })
const click = (name: string) => dialog.getByRole('button', { name, exact: true }).click()
const running = { id: '1', state: 'running', phase: 'pushing' }

test('a save is followed to its end, also when the dialog is closed', async () => {
  const { answers, wishes, held, draw } = show({ save: { task: running }, 'save-status': { task: null } })
  await expect.element(dialog.getByRole('status')).toHaveTextContent('Sending them to the cloud…')
  expect(wishes.at(-1)).toEqual({ action: 'save', root: SITE.root, sessionId: 'talk' })
  expect(held).toEqual(['talk'])
  answers['save-status'] = { task: running }
  await click('close')
  draw(true)
  await click('Stop')
  expect(wishes).toContainEqual({ action: 'save-cancel', root: SITE.root, taskId: '1' })
  await click('close')
  answers['save-status'] = { task: { ...running, state: 'saved', message: '已保存。', dependenciesPending: true } }
  await expect.element(page.getByText(/^Saved to the cloud\..*packages of the project have changed/)).toBeVisible()
  expect(wishes.filter(({ action }) => action === 'save')).toHaveLength(1)
  await vi.waitFor(() => expect(held).toEqual([]))
})

test('what stands in the way of a save is merged by an agent, once its plan was read', async () => {
  const offer = { integrationAvailable: true, integration: { token: 'k', sessionId: 'talk' } }
  const failed = { ...running, state: 'failed', message: 'Both have changed.' }
  const { answers, wishes, openSession } = show({
    save: { task: { ...failed, ...offer } },
    'integration-prepare': { plan: 'Keep both.', repo: { workState: { fingerprint: 'f' } } },
    integrate: { task: { id: '2', sessionId: 'talk', phase: 'running', message: 'Merging.' } },
  })
  await click('Let AI merge it')
  await expect.element(dialog).toHaveTextContent('Keep both.')
  await click('Agree and merge')
  await expect.element(dialog.getByRole('status')).toHaveTextContent('Merging.')
  expect(wishes).toContainEqual({
    action: 'integrate',
    root: SITE.root,
    sessionId: 'talk',
    fingerprint: 'f',
    token: 'k',
  })
  expect(openSession).toHaveBeenCalledWith('talk')

  const saveTask = { ...running, state: 'saved' }
  answers['integration-status'] = {
    task: { id: '2', sessionId: 'talk', phase: 'failed', message: 'The cloud is away.', saveTask },
  }
  await expect.element(dialog.getByRole('status')).toHaveTextContent('The cloud is away.')
  // The user looks at the conversation by now, where the agent may say anything.
  await expect.element(page.getByText('tea: The cloud is away.')).toBeVisible()
  answers.repair = { status: 'failed', message: 'The conversation is busy.' }
  await click('Let AI look into it')
  await expect.element(dialog.getByRole('alert')).toHaveTextContent('The conversation is busy.')
  const context = { operation: 'save', message: 'The cloud is away.' }
  expect(wishes.at(-1)).toMatchObject({ action: 'repair', sessionId: 'talk', context })
})

test('the row tells of a save that was broken off before, and no longer of one after which the site has changed', async () => {
  const broken = { ...running, state: 'cancelled', message: 'The last save was broken off.' }
  const { answers, wishes, draw } = show({
    'save-status': { task: broken },
    save: { task: { ...running, state: 'saved' } },
  })
  draw(false)
  await expect.element(page.getByText('The last save was broken off.')).toBeVisible()
  answers['save-status'] = { task: null }
  answers.status = { status: 'repo', repo: { changed: 2, ahead: 0 } }
  draw(true)
  const since = page.getByText('Changed since it was saved')
  await expect.element(since).toBeVisible()

  // It was undone in another program.
  answers.status = { status: 'repo', repo: { changed: 0, ahead: 0 } }
  wishes.length = 0
  for (let turn = 0; turn < 5; turn += 1) window.dispatchEvent(new Event('focus'))
  await expect.element(since).not.toBeInTheDocument()
  expect(wishes).toEqual([{ action: 'status', root: SITE.root }])
})

test('whoever has signed out during a save hears how it has ended after coming back', async () => {
  const { answers, held, saves } = show({ save: { task: running }, 'save-status': { task: running } })
  await expect.element(dialog.getByRole('status')).toHaveTextContent('Sending them to the cloud…')
  answers['save-status'] = { task: null }
  await vi.waitFor(() => expect(held).toEqual([]), { timeout: 5000 })
  answers['save-status'] = { task: { ...running, state: 'cancelled', message: 'It was broken off.' } }
  await saves.remember(SITE.root)
  await expect.element(dialog.getByRole('status')).toHaveTextContent('It was broken off.')
})
