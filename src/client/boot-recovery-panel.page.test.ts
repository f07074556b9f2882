import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'

test('whoever declines the restart, or is refused it, can go on with either way to it, until one is agreed to', async () => {
  const view = { current: 'desktop', profiles: [{ name: 'work', selectable: true }] }
  let answer = 200
  vi.stubGlobal('fetch', async (_: string, { method }: RequestInit) =>
    Response.json(view, { status: method === 'POST' ? answer : 200 }),
  )
  document.body.innerHTML = '<div data-kvr-boot><div><div>Failed to load plugins</div></div></div>'
  onTestFinished(() => {
    vi.unstubAllGlobals()
    document.body.replaceChildren()
  })
  await import('./boot-recovery-panel.ts')
  const button = (name: string) => page.getByRole('button', { name })
  const status = page.getByRole('status')
  await button('Run Rollback').click()
  for (const name of ['Restore and Restart', 'Switch and Restart']) {
    await button(name).click()
    await expect.element(button(name)).toBeEnabled()
    await expect.element(button(name)).toHaveFocus()
    await expect.element(status).toBeEmptyDOMElement()
  }
  answer = 409
  for (const [name, refusal] of [
    ['Restore and Restart', 'A safe rollback is unavailable'],
    ['Switch and Restart', 'The action is temporarily unavailable'],
  ] as const) {
    await button(name).click()
    await expect.element(status).toHaveTextContent(refusal)
    await expect.element(button(name)).toBeEnabled()
  }
  answer = 202
  await button('Switch and Restart').click()
  await expect.element(status).toHaveTextContent('Velquarin is restarting')
  await expect.element(button('Switch and Restart')).toBeDisabled()
})
