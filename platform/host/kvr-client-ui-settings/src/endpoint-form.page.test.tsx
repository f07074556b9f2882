/*
 * Drives the endpoint form as a user would, by typing, pressing Enter and clicking, over a fake
 * host. `draw` takes the host's answers in the order in which they will be asked for and hands
 * back what the form sent. The tests then compare the messages, the focus and those records, so
 * the number of saves that reach the host matters as much as their content.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import type { EndpointInput, EndpointReport, ModelCatalog } from '@kestrove-ai/kvr-session'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { EndpointForm } from './endpoint-form.tsx'
import { texts as textsOf } from './texts.ts'

/**
 * Sets the label of the save button here, as the tests find the button by it.
 */
const texts: Record<string, string> = { ...textsOf.en, save: 'Save' }
/**
 * A key without a text comes back unchanged, which lets a plain message such as "The disk is
 * full." pass through. A placeholder without a value becomes empty.
 */
const t: SlotProps['t'] = (key, values) =>
  (texts[key] ?? key).replace(/\{(\w+)\}/g, (_, name: string) => String(values?.[name] ?? ''))

const mine = {
  id: 'mine',
  name: 'old.example.com',
  baseUrl: 'https://old.example.com/v1',
  hasKey: true,
  editable: true,
  models: [{ id: 'small', name: 'small' }],
}

/** The form over a host that finds these, one after the other. */
function draw(own: ModelCatalog['providers'][number] | undefined, ...reports: (EndpointReport | Error)[]) {
  const saved: EndpointInput[] = []
  const removed: string[] = []
  // An `Error` in the list becomes a refused answer, not a thrown one, so the form's own unpacking
  // of answers is tested too. The input is recorded before the answer is chosen.
  const remote = {
    async save(input: EndpointInput) {
      saved.push(input)
      const report = reports.shift()!
      if (report instanceof Error) return { ok: false, error: { code: 'remote/failed', message: report.message } }
      return { ok: true, value: report }
    },
    async setKey(id: string) {
      removed.push(id)
      return { ok: true, value: undefined }
    },
  }
  const place = document.body.appendChild(document.createElement('div'))
  const root = createRoot(place)
  flushSync(() => root.render(<EndpointForm t={t} remote={remote as never} own={own} />))
  onTestFinished(() => {
    flushSync(() => root.unmount())
    place.remove()
  })
  return { saved, removed }
}

/**
 * Locators look for their element when they are used, so they can be made before a form is drawn.
 */
const address = page.getByLabelText('Address')
const models = page.getByLabelText('Model name')
const alert = page.getByRole('alert')

test('what is wrong is told at its field, and saved all the same only when the user insists', async () => {
  const baseUrl = 'https://api.example.com/v1'
  const { saved } = draw(
    undefined,
    { saved: false, baseUrl, finding: { kind: 'unknown-model', model: '', offered: ['b', 'c'] } },
    { saved: false, baseUrl, finding: { kind: 'unknown-model', model: 'a', offered: ['b', 'c'] } },
    { saved: true, baseUrl },
    { saved: false, baseUrl, finding: { kind: 'changed', address: 'https://a.com', models: ['c'] } },
    new Error('The disk is full.'),
  )
  // This is refused inside the form: no report is used up, and nothing is added to `saved`.
  await userEvent.type(address, 'nowhere at all{Enter}')
  await expect.element(alert).toHaveTextContent('Enter a web address')
  expect(document.activeElement).toBe(address.element())
  await userEvent.fill(address, 'api.example.com')
  // No model is named, so the first report comes back with an empty `model`, and there is nothing
  // that could be saved anyway.
  await userEvent.type(models, '{Enter}')
  await expect.element(alert).toHaveTextContent('Enter the name of a model. The service offers: b, c')
  expect([...(models.element() as HTMLInputElement).list!.options].map(({ value }) => value)).toEqual(['b', 'c'])
  expect(page.getByRole('button', { name: 'Save anyway' }).query()).toBeNull()
  await userEvent.type(models, 'a{Enter}')
  await expect.element(alert).toHaveTextContent('The service has no model a. It offers: b, c')
  expect(document.activeElement).toBe(models.element())
  // The host's report put the missing `/v1` on the address that was typed.
  await expect.element(address).toHaveValue(baseUrl)

  await userEvent.click(page.getByRole('button', { name: 'Save anyway' }))
  await expect.element(page.getByRole('status')).toHaveTextContent('Saved')
  // Three entries for four attempts, since the first address never left the form. The second one
  // already carries the corrected address.
  expect(saved).toMatchObject([
    { baseUrl: 'https://api.example.com', models: [] },
    { baseUrl, models: ['a'], anyway: false },
    { baseUrl, anyway: true },
  ])
  // Exact, because "Save anyway" would match as well, and it shows again after the next report.
  const save = page.getByRole('button', { name: 'Save', exact: true })
  await userEvent.click(save)
  await expect.element(alert).toHaveTextContent('changed this service meanwhile: https://a.com with c.')
  await userEvent.click(save)
  await expect.element(alert).toHaveTextContent('This could not be saved: The disk is full.')
})

test('another server asks for its own key, and a key can be removed', async () => {
  const baseUrl = 'https://new.example.com/v1'
  const { saved, removed } = draw(mine, { saved: false, baseUrl, finding: { kind: 'key-missing' } })
  const key = page.getByLabelText('Key')
  await expect.element(key).toHaveAttribute('placeholder', 'Saved. Type to replace it.')
  // Another path on the same server keeps the saved key; another host, further down, does not.
  await userEvent.fill(address, 'https://old.example.com/v2')
  await expect.element(key).toHaveAttribute('placeholder', 'Saved. Type to replace it.')
  await userEvent.fill(address, baseUrl)
  await expect.element(page.getByText('The saved key belongs to old.example.com')).toBeVisible()
  // `fill` left the focus in the address field, so Enter submits the form from there.
  await userEvent.keyboard('{Enter}')
  await expect.element(alert).toHaveTextContent('The service asks for a key.')
  expect(document.activeElement).toBe(key.element())
  expect(saved).toMatchObject([{ id: 'mine', baseUrl, models: ['small'] }])

  // Removing goes through `setKey` and sends no save.
  await userEvent.click(page.getByRole('button', { name: 'Remove key' }))
  await expect.element(page.getByRole('status')).toHaveTextContent('The key has been removed.')
  expect(removed).toEqual(['mine'])
})
