import { cpSync, mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { gitIn } from '../src/sites/git/test-git.ts'
import { MANIFEST, testProject } from '../src/sites/projects/test-project.ts'
import { hasScreen, press } from './desktop.ts'
import { startWithSite } from './desktop-site.ts'

test.runIf(hasScreen)(
  'a renamed folder is saved to the cloud as before, and an agent is sent to one that can’t be added',
  async () => {
    const endpoint = await scriptedEndpoint()
    onTestFinished(() => void endpoint.close())
    endpoint.answer(() => ({ text: ['新增首页'] }))
    const { desktop, root, says } = await startWithSite(endpoint.environment)
    const pick = (folder: string) =>
      desktop.run(({ ctx }, path) => {
        ctx.get('desktopRuntime')!.pickDirectory = async () => ({ path, name: '' })
      }, folder)
    const renamed = `${root} 2027`
    cpSync(testProject({ '.gitignore': 'node_modules' }), root, { recursive: true })
    renameSync(root, renamed)
    mkdirSync(path.join(root, 'node_modules'), { recursive: true })
    await pick(renamed)
    await press(desktop, 'Sites')
    await press(desktop, 'Choose folder: tea')
    await press(desktop, 'More: tea 2027')
    await press(desktop, 'Save to the cloud')
    await says('Saved to the cloud.')
    expect(gitIn(renamed)('log', '-1', '--format=%s %D')).toMatch(/^新增首页 HEAD -> master, origin\/master/)

    const older = testProject({ 'package.json': { ...MANIFEST, dependencies: { astro: '^5.0.0' } } })
    await pick(older)
    await press(desktop, 'Add folder')
    await says('Only sites made with Astro 7 are supported.')
    await press(desktop, 'Let AI look into it')
    const told = () => endpoint.requests.map((request) => JSON.stringify(request)).join('\n')
    await vi.waitFor(() => expect(told()).toContain(path.basename(older)))
    expect(told()).toContain('Only sites made with Astro 7 are supported.')
  },
  90_000,
)
