import { expect, onTestFinished, test, vi } from 'vitest'
import type { LocalSite } from './sites-api.ts'
import { SitesWork } from './sites-work.ts'

test('a pull that is refused leads to what helps: another sign-in, or a save that merges', async () => {
  const refusal = { status: 'error', code: 'failed', message: 'No.' }
  const answers = [
    { ...refusal, canRetryAuthentication: true },
    { ...refusal, integrationRoot: '/tea' },
    { status: 'maintained', changed: true },
  ]
  const request = vi.spyOn(globalThis, 'fetch').mockImplementation(async () => Response.json(answers.shift()))
  onTestFinished(() => request.mockRestore())
  const site = { id: 'tea', root: '/tea', git: { owner: { siteId: 'cloud-tea' } } } as LocalSite
  const work = new SitesWork('mei', async () => undefined)
  const save = vi.fn()
  const says = (note: object) => vi.waitFor(() => expect(work.notes.getSnapshot().tea).toMatchObject(note))

  work.pull(site, save)
  await says({ kind: 'refused', words: 'No.', action: { label: 'pull.signIn' } })
  work.notes.getSnapshot().tea!.action!.run()
  await says({ kind: 'refused', action: { label: 'save' } })
  expect(JSON.parse(String(request.mock.lastCall![1]!.body))).toEqual({
    ...{ action: 'maintain', siteId: 'cloud-tea', retryAuthentication: true },
  })
  work.notes.getSnapshot().tea!.action!.run()
  expect(save).toHaveBeenCalledOnce()
  work.pull(site, save)
  await says({ kind: 'told', say: 'pulled' })
})
