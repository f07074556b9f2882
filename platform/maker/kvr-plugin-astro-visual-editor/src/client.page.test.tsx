import type { PageContext, SlotOptions } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore, useStore } from '@kestrove-ai/kvr-client-store'
import { type ComponentType, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { apply, type SiteEditor } from './client.ts'

const SITE = {
  name: 'Tea',
  root: '/sites/tea',
  url: `${location.origin}/nowhere/`,
  Bar: ({ occasion }: { occasion: string }) => <output>{occasion}</output>,
}

test('a running site shows beside the conversation, which it gives back', async () => {
  const request = vi.spyOn(window, 'fetch').mockImplementation(async () => new Response())
  onTestFinished(() => request.mockRestore())
  const { editor, panelInfo, lookAt } = show()
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'own')

  editor.open(SITE)
  await expect.element(page.getByText('the conversation')).toHaveAttribute('data-place', 'editor')
  // An agent that ends may have changed it.
  lookAt(SITE.root, true)
  const bar = page.getByRole('status')
  await expect.element(bar).toHaveTextContent('0 true')
  lookAt(SITE.root)
  await expect.element(bar).toHaveTextContent('0 false')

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
  request.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await page.getByRole('button', { name: 'reload' }).click()
  await expect.element(page.getByText('ended')).toBeVisible()

  await page.getByRole('button', { name: 'reload' }).click()
  await vi.waitFor(() => expect(frame().src).toBe(`${SITE.url}about/`))
  await expect.element(page.getByText('ended')).not.toBeInTheDocument()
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
