import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { gitIn } from '../src/sites/git/test-git.ts'
import { hasScreen, press } from './desktop.ts'
import { startWithSite } from './desktop-site.ts'

test.runIf(hasScreen)(
  'a site is saved from the page, in a conversation about it',
  async () => {
    const endpoint = await scriptedEndpoint()
    onTestFinished(() => void endpoint.close())
    endpoint.answer(() => ({ text: ['新增首页'] }))
    const { desktop, root, says } = await startWithSite(endpoint.environment)
    writeFileSync(path.join(root, 'index.html'), 'mine\n')
    await press(desktop, 'Sites')
    await press(desktop, 'More: tea')
    await press(desktop, 'Save to the cloud')
    await says('Saved to the cloud.')
    const git = gitIn(root)
    expect(git('log', '-1', '--format=%s %D')).toMatch(/^新增首页 HEAD -> master, origin\/master/)
    expect(git('status', '--short')).toBe('')
  },
  90_000,
)

test.runIf(hasScreen)(
  'a site whose folder was emptied is not saved like that, and gets its files back',
  async () => {
    // It is never asked: there is nothing to describe.
    const model = { KVR_LLM_BASE_URL: 'http://127.0.0.1:9', KVR_LLM_MODEL: 'none', KVR_LLM_API_KEY: 'key' }
    const { desktop, root, says } = await startWithSite(model)
    const git = gitIn(root)
    const files = readdirSync(root).filter((name) => name !== '.git')
    for (const name of files) rmSync(path.join(root, name), { recursive: true })
    await press(desktop, 'Sites')
    await press(desktop, 'More: tea')
    await press(desktop, 'Save to the cloud')
    await says('Nothing was saved')
    await press(desktop, 'Get changes')
    await vi.waitFor(() => expect(readdirSync(root)).toEqual(expect.arrayContaining(files)))
    expect([git('status', '--short'), git('rev-parse', 'HEAD')]).toEqual(['', git('rev-parse', 'origin/master')])
  },
  90_000,
)
