import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { type ComponentType, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { apply, type SiteEditor } from './client.ts'
import { ASTRO_VISUAL_EDITOR_REPO_ROUTE } from './index.ts'

const SITE = { name: 'Tea', root: '/sites/tea', url: `${location.origin}/nowhere/` }

test('a running site shows beside the conversation, which it gives back', async () => {
  const answers: object[] = [{ status: 'repo', repo: { branch: 'main', changed: 2, ahead: 0, behind: 1 } }]
  const request = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(answers.at(-1)))
  onTestFinished(() => request.mockRestore())
  const { editor, panelInfo, lookAt } = show()
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'own')

  editor.open(SITE)
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'editor')
  await expect.element(page.getByText('main · changed 2 · behind 1')).toBeVisible()
  expect(JSON.parse(String(request.mock.lastCall![1]!.body))).toEqual({ action: 'status', root: SITE.root })

  answers.push({ status: 'repo', repo: { branch: 'main', changed: 3, ahead: 0, behind: 0 } })
  lookAt(SITE.root, true)
  await expect.element(page.getByText('main · changed 3')).toBeVisible()
  const level = { branch: 'main', changed: 0, ahead: 0, behind: 0 }
  answers.push({ status: 'repo', repo: { ...level, tracking: true } })
  lookAt(SITE.root)
  await expect.element(page.getByText('main · saved')).toBeVisible()
  answers.push({ status: 'repo', repo: { ...level, tracking: false } })
  lookAt(SITE.root, true)
  await expect.element(page.getByText('main', { exact: true })).toBeVisible()

  const frame = () =>
    document.querySelector<HTMLIFrameElement>('iframe.kvrVisualEditorFrame[name="kvr-visual-editor"]')!
  const address = page.getByRole('textbox', { name: 'address' })
  const tell = (url: string) => {
    const told = JSON.stringify({ type: 'kvr-visual-editor', url })
    ;(frame().contentWindow as unknown as typeof globalThis).eval(`parent.postMessage(${told}, '*')`)
  }
  tell(`${SITE.url}about/`)
  await expect.element(address).toHaveValue(`${SITE.url}about/`)
  // It would be shown at the next click on "reload".
  for (const foreign of ['https://other.example/', 'settings', SITE.url + 'a'.repeat(1e6)]) tell(foreign)
  window.postMessage({ type: 'kvr-visual-editor', url: 'https://other.example/' }, '*')

  // Its server has crashed: the last page still stands there, and no click on "reload" brings it back.
  const answer = request.getMockImplementation()!
  request.mockImplementation(async (address) => {
    if (address instanceof URL) throw new TypeError('Failed to fetch')
    return answer(address)
  })
  await page.getByRole('button', { name: 'reload' }).click()
  await expect.element(page.getByText('ended')).toBeVisible()
  request.mockImplementation(answer)

  answers.push({ status: 'failed', message: '项目已移除。' })
  await page.getByRole('button', { name: 'reload' }).click()
  await vi.waitFor(() => expect(frame().src).toBe(`${SITE.url}about/`))
  await expect.element(page.getByText('项目已移除。')).toBeVisible()
  await address.fill('/nowhere/contact/')
  submit()
  await vi.waitFor(() => expect(frame().src).toBe(`${SITE.url}contact/`))
  await address.fill('https://other.example/')
  submit()
  await expect.element(address).toHaveValue(`${SITE.url}contact/`)

  lookAt('/home/letters')
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'own')
  lookAt(SITE.root)
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'editor')

  panelInfo.set({ activePanelId: 'settings' })
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'own')
  panelInfo.set({ activePanelId: null })
  await page.getByRole('button', { name: 'close' }).click()
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'own')
  expect(editor.getSnapshot()).toBeNull()

  function submit() {
    document.querySelector('form')!.requestSubmit()
  }
})

test('a site at which nobody is at work is looked at less and less often, however often its page loads itself anew', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const repo = { branch: 'main', changed: 0, ahead: 0, behind: 0 }
  // The body of a real answer takes time that does not pass here.
  const answer = { ok: true, json: async () => ({ status: 'repo', repo: { ...repo } }) } as Response
  const request = vi.spyOn(window, 'fetch').mockImplementation(async () => answer)
  onTestFinished(() => request.mockRestore())
  const looksIn = async (minutes: number) => {
    request.mockClear()
    await vi.advanceTimersByTimeAsync(minutes * 60_000)
    return request.mock.calls.filter(([address]) => address === ASTRO_VISUAL_EDITOR_REPO_ROUTE).length
  }
  show().editor.open(SITE)
  await vi.waitFor(() => expect(request).toHaveBeenCalled())
  await looksIn(5)
  // One a minute, and some more if the browser moves the keyboard meanwhile. At first it is one in ten seconds.
  expect(await looksIn(10)).toBeLessThan(20)
  window.dispatchEvent(new Event('focus'))
  expect(await looksIn(1)).toBeGreaterThan(1)
  repo.changed = 1
  expect(await looksIn(2)).toBeGreaterThan(2)

  await looksIn(5)
  let looks = 0
  for (let loaded = 0; loaded < 50; loaded++) {
    document.querySelector('iframe')!.dispatchEvent(new Event('load'))
    looks += await looksIn(0.01)
  }
  expect(looks).toBeLessThan(10)
})

/** The editor in its slot, on a page that has nothing else. */
function show() {
  const panelInfo = createSnapshotStore<{ activePanelId: string | null }>({ activePanelId: 'sites' })
  const inFolder = (cwd: string, running = false) => ({
    ids: ['a'],
    byId: { a: { cwd, running, retainedBy: { mainView: 1 } } },
  })
  const sessions = createSnapshotStore(inFolder(SITE.root))
  const hook =
    (source: ExternalStore<any>) =>
    (select = (snapshot: any) => snapshot) =>
      useStore(source, select)
  let editor: SiteEditor | undefined
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => root.unmount())

  function Surface({ options, Panel }: { options: SlotOptions; Panel: ComponentType<any> }) {
    const [claimed, setConversationClaimed] = useState(false)
    const { hooks, ...given } = options.inject!()
    const conversation = <p data-place={claimed ? 'editor' : 'own'}>the conversation</p>
    return (
      <>
        {!claimed && conversation}
        <Panel
          {...given}
          t={(key: string, values = {}) => [key, ...Object.values(values)].join(' ')}
          useSite={hook(hooks!.site as ExternalStore<unknown>)}
          usePanelInfo={hook(panelInfo)}
          useSessions={hook(sessions)}
          conversation={claimed && conversation}
          setConversationClaimed={setConversationClaimed}
        />
      </>
    )
  }

  apply({
    effect: (work: () => () => void) => onTestFinished(work()),
    locale: { register: () => () => undefined },
    layout: { selectPanel: (activePanelId: null) => panelInfo.set({ activePanelId }) },
    provide(_name: string, service: SiteEditor) {
      editor = service
    },
    slots: {
      inject: (_name: string, work: () => unknown) => work(),
      register(options: SlotOptions, Panel: ComponentType<any>) {
        root.render(<Surface options={options} Panel={Panel} />)
        return () => undefined
      },
    },
  } as unknown as PageContext)
  return {
    editor: editor!,
    panelInfo,
    lookAt: (...place: Parameters<typeof inFolder>) => sessions.set(inFolder(...place)),
  }
}
