import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { NewSiteDialog } from './new-site-dialog.tsx'
import type { SitesWork } from './sites-work.ts'

test('whoever has only named a new site is asked where it goes, and keeps what was typed when the name is taken', async () => {
  const chosen = { directory: '/home/C#', token: 'a' }
  const request = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(chosen))
  const create = vi.fn(async (): Promise<string | undefined> => 'taken')
  const close = vi.fn()
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const work = { create, forget: vi.fn() } as unknown as SitesWork
  root.render(<NewSiteDialog t={(key) => key} work={work} close={close} />)

  await expect.element(page.getByRole('textbox', { name: 'form.name' })).toHaveFocus()
  await userEvent.keyboard('Tea{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('form.badFolder')
  chosen.directory = '/home/mei'
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('taken')
  await expect.element(page.getByText('/home/mei')).toBeVisible()
  expect(create).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ token: 'a', name: 'Tea' }))
  await expect.element(page.getByRole('textbox', { name: 'form.name' })).toHaveValue('Tea')
  expect(close).not.toHaveBeenCalled()
  create.mockResolvedValue(undefined)
  await page.getByRole('button', { name: 'create' }).click()
  await vi.waitFor(() => expect(close).toHaveBeenCalled())
})
