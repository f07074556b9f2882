/*
 * Loads the notification page into a real browser and checks that "allow" disappears when the text
 * of a card is too long to be seen whole.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import css from './index.css?inline'

test('a card offers to allow only what can be seen on it whole', async () => {
  document.body.innerHTML = `<style>${css}</style><div id="root"></div>`
  await page.viewport(392, 192)
  // Importing runs the page's code, which looks for the root element at once, so the markup has to
  // be there first.
  await import('./index.tsx')
  const choicesFor = async (body: string, count: number) => {
    const actions = ['allow', 'reject', 'open'].map((id) => ({ id, label: id }))
    dispatchEvent(new CustomEvent('kvr-attention', { detail: { title: 'May I?', body, actions } }))
    const choices = () => [...document.querySelectorAll('footer button')].map(({ textContent }) => textContent)
    // Three actions go in, but "open" is drawn in the header, so the footer has two at most.
    await vi.waitFor(() => expect(choices()).toHaveLength(count))
    return choices()
  }
  expect(await choicesFor('bash · Run: ls -la', 2)).toEqual(['allow', 'reject'])
  // As many lines as never fit, and fewer characters than a card can have.
  expect(await choicesFor(`bash · Run: ls -la${'\n#'.repeat(20)}\nrm -rf everything`, 1)).toEqual(['reject'])
})
