import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { CloudSetupDialog } from './cloud-setup-dialog.tsx'
import { cloudTexts } from './cloud-texts.ts'
import type { LocalSite } from './sites-api.ts'

const SITE = { name: 'Sunrise Tea 2', root: '/tea' } as LocalSite
const t = (key: string) => (cloudTexts.en as Record<string, string>)[key] ?? key

test('a site keeps its name on the way into the cloud, and what the cloud refuses is said in the dialog', async () => {
  const local = { phase: 'local', joined: false, authorized: false, service: { active: true } }
  const answers: Record<string, object> = {
    'check-service': { status: 'ready', state: local },
    create: { status: 'error', message: 'This name is taken.' },
  }
  const wishes: object[] = []
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    const wish = JSON.parse(String(body))
    wishes.push(wish)
    return Response.json(answers[wish.action])
  })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  root.render(<CloudSetupDialog t={t} site={SITE} close={() => undefined} />)

  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('This name is taken.')
  expect(wishes.at(-1)).toEqual({ action: 'create', root: '/tea', name: 'sunrise-tea' })
})
