/*
 * Tries the way of a local site into the cloud, in the dialog and in the row of the site, against
 * a host that answers by `action`. `show` renders the dialog unless it is given something else,
 * and records each request body in `wishes`. Its table of answers stays open to change, which lets
 * a test move the host on between two steps.
 */
import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { CloudSetupDialog, SetupWords } from './cloud-setup-dialog.tsx'
import { cloudTexts } from './cloud-texts.ts'
import type { LocalSite } from './sites-api.ts'

/**
 * The name holds what a repository name cannot take over as it is: umlaut, sharp s, ligature,
 * ampersand and spaces.
 */
const SITE = { name: 'Grüße & Cœur 2', root: '/tea' } as LocalSite
const t = (key: string) => (cloudTexts.en as Record<string, string>)[key] ?? key

/** The dialog before a host that answers by action. */
function show(answers: Record<string, object>, shown = <CloudSetupDialog t={t} site={SITE} close={() => undefined} />) {
  const wishes: object[] = []
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    const wish = JSON.parse(String(body))
    wishes.push(wish)
    // Looked up at the time of the request, so a changed answer counts from the next one on.
    return Response.json(answers[wish.action])
  })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  root.render(shown)
  return { answers, wishes }
}

test('a site keeps its name on the way into the cloud, and what the cloud refuses is said in the dialog', async () => {
  const local = { phase: 'local', joined: false, authorized: false, service: { active: true } }
  // `check-service` gives the first state; `status` is there for the look that follows the
  // refusal.
  const { wishes } = show({
    'check-service': { status: 'ready', state: local },
    create: { status: 'error', message: 'This name is taken.' },
    status: { status: 'ready', state: local },
  })
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  // The field has the focus and is already filled in, so Enter alone sends the proposed name.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('This name is taken.')
  // `Grüße` becomes `grusse` and `Cœur` becomes `coeur`; the ampersand and the 2 are gone, and one
  // hyphen joins the rest.
  expect(wishes).toContainEqual({ action: 'create', root: '/tea', name: 'grusse-coeur' })
})

test('a step that has lapsed is offered again, and a commit that came meanwhile can be accepted', async () => {
  const member = { phase: 'repository', username: 'mei', joined: true, authorized: true }
  // The upload is refused first, and the status then says `authorized: false`, which brings the
  // sign-in back. `authorize` in turn reports the foreign commit `abc`.
  const { answers, wishes } = show({
    'check-service': { status: 'ready', state: { ...member, service: { active: true } } },
    upload: { status: 'error', message: 'Signed in too long ago.' },
    status: { status: 'ready', state: { ...member, authorized: false } },
    authorize: { status: 'ready', state: { ...member, error: 'Another commit.', foreignCommit: 'abc' } },
  })
  await page.getByRole('button', { name: 'Upload' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Signed in too long ago.')
  await page.getByRole('button', { name: 'Sign in' }).click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Another commit.')
  // Replaced before the click, or the second upload would be refused like the first.
  answers.upload = { status: 'ready', state: { ...member, phase: 'saved' } }
  await page.getByRole('button', { name: 'Go on from this commit' }).click()
  await expect.element(page.getByText('The site is in the cloud.')).toBeVisible()
  // The commit that the user accepts is the `foreignCommit` of the last state, sent along with the
  // same `upload` action.
  expect(wishes.at(-1)).toEqual({ action: 'upload', root: '/tea', acceptedCommit: 'abc' })
})

test('the row of a site follows its first upload, and says why that has ended', async () => {
  // Renders the words of the row in place of the dialog; they need only the folder of the site.
  const { answers } = show(
    { status: { status: 'ready', state: { phase: 'uploading' } } },
    <SetupWords t={t} root="/tea" />,
  )
  await expect.element(page.getByText('Uploading to the cloud…')).toBeVisible()
  // Nothing is clicked here: the row has to ask again by itself to learn that the upload has
  // ended.
  answers.status = { status: 'ready', state: { phase: 'repository', error: 'It was broken off.' } }
  await expect.element(page.getByText('It was broken off.')).toBeVisible()
})
