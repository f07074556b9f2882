import { createRoot } from 'react-dom/client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { rememberPublications } from './publications.ts'
import { PublicationWords, PublishDialog } from './publish-dialog.tsx'
import { publishTexts } from './publish-texts.ts'
import type { LocalSite } from './sites-api.ts'

const SITE = { id: 'tea', name: 'Tea', root: '/sites/tea', url: '' } as LocalSite
const t = (key: string) => (publishTexts.en as Record<string, string>)[key] ?? key

/** The dialog before a host that answers by action and environment. */
function show(answers: Record<string, object>) {
  const wishes: Record<string, unknown>[] = []
  const save = vi.fn()
  const request = vi.spyOn(window, 'fetch').mockImplementation(async (_address, { body } = {}) => {
    const wish = body ? JSON.parse(String(body)) : { action: 'list' }
    wishes.push(wish)
    return Response.json(answers[`${wish.action} ${wish.target}`] ?? answers[wish.action] ?? { task: null })
  })
  const root = createRoot(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => {
    root.unmount()
    request.mockRestore()
  })
  const draw = (isOpen: boolean, place = SITE.root) =>
    root.render(
      <>
        <PublicationWords t={t} root={place} />
        {isOpen && <PublishDialog t={t} site={SITE} close={() => draw(false)} save={save} />}
      </>,
    )
  draw(true)
  return { answers, wishes, save, draw }
}

const home = page.getByRole('region', { name: 'In mainland China' })
const abroad = page.getByRole('region', { name: 'Abroad' })
const button = (place: typeof home, name: string) => place.getByRole('button', { name, exact: true })

test('a build is followed to its end, also when the dialog is closed', async () => {
  const task = (state: string, message = '构建') => ({ status: 'publish-task', task: { state, message } })
  const { answers, save } = show({ 'publish CN': { status: 'publish-choice', message: 'Something is not saved.' } })
  await button(home, 'Publish').click()
  await expect.element(home).toHaveTextContent('Something is not saved.')
  await button(home, 'save').click()
  expect(save).toHaveBeenCalled()
  answers['publish CN'] = { ...task('queued'), status: 'published' }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await button(home, 'Publish what is in the cloud').click()
  await expect.element(home.getByRole('status')).toHaveTextContent('Waiting for its turn…')
  await page.getByRole('button', { name: 'close' }).click()
  answers['publish-status CN'] = task('building')
  await vi.advanceTimersByTimeAsync(5200)
  await expect.element(page.getByText('In mainland China: Being built')).toBeVisible()
  answers['publish-status CN'] = task('building', '暂时无法查询构建状态，正在重试…')
  await vi.advanceTimersByTimeAsync(5200)
  await expect.element(page.getByText('In mainland China: The cloud can’t be asked')).toBeVisible()
  answers['publish-status CN'] = task('succeeded')
  await vi.advanceTimersByTimeAsync(5200)
  await expect.element(page.getByText('In mainland China: Published.')).toBeVisible()
  expect(vi.getTimerCount()).toBe(0)
})

test('nobody publishes a site abroad before they have seen what it lacks', async () => {
  const issue = { id: 'domain', severity: 'error', title: '请填写网站域名', message: '海外发布需要网站域名。' }
  const checked = (...issues: object[]) => ({ status: 'publish-check', check: { issues, confirmation: 'c' } })
  const { answers, wishes } = show({
    'publish US': checked(issue),
    read: { status: 'ready', domain: '', version: 'v' },
    save: { status: 'ready', domain: 'tea.example', version: 'w' },
  })
  await button(abroad, 'Publish').click()
  await expect.element(abroad).toHaveTextContent(/Abroad a website needs a domain\./)
  await expect.element(button(abroad, 'Publish now')).not.toBeInTheDocument()
  await abroad.getByLabelText('Domain').fill('tea.example')
  await button(abroad, 'Save domain').click()
  await expect.element(abroad).toHaveTextContent('The domain is set on this computer.')
  expect(wishes.at(-1)).toEqual({ action: 'save', root: SITE.root, domain: 'tea.example', version: 'v' })

  answers['publish US'] = checked({ ...issue, id: 'cart', severity: 'warning', title: 'No cart' })
  await button(abroad, 'Publish').click()
  await expect.element(abroad).toHaveTextContent('No cart')
  answers['publish US'] = { status: 'failed', message: 'The cloud is away.' }
  await button(abroad, 'Publish now').click()
  await expect.element(abroad.getByRole('alert')).toHaveTextContent('The cloud is away.')
  expect(wishes.at(-1)).toEqual({ action: 'publish', root: SITE.root, target: 'US', confirmation: 'c' })
})

test('the domain can be changed at any time, and what stands in its place in a new site is none', async () => {
  const { wishes } = show({ read: { status: 'ready', domain: 'localhost', version: 'v' }, save: { status: 'ready' } })
  await page.getByText('Domain', { exact: true }).click()
  const domain = page.getByLabelText('Domain')
  await expect.element(domain).toHaveValue('')
  await domain.fill('tea.example')
  await page.getByRole('button', { name: 'Save domain' }).click()
  await expect.element(page.getByText('The domain is set on this computer.', { exact: false })).toBeVisible()
  expect(wishes.at(-1)).toMatchObject({ action: 'save', domain: 'tea.example' })
})

test('what an earlier run has begun to publish stands in the row of its site again', async () => {
  const root = '/sites/coffee'
  const git = { remoteUrl: '', branch: 'main', access: 'current', owner: { siteId: 's' } } as const
  const { answers, wishes, draw } = show({
    list: { sites: [{ siteId: 's', cnStatus: 'SUCCESS', usStatus: 'BUILDING' }] },
  })
  draw(false, root)
  answers['publish-status US'] = { task: { state: 'succeeded', message: 'Built' } }
  const sites = [{ ...SITE, root, git }]
  await rememberPublications(sites)
  await expect.element(page.getByText('Abroad: Published.')).toBeVisible()
  await rememberPublications(sites)
  const asked = wishes.filter((wish) => wish.root === root || wish.action === 'list')
  expect(asked).toEqual([{ action: 'list' }, { action: 'publish-status', root, target: 'US', retry: false }])
})
