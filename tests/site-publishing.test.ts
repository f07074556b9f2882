import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedEndpoint } from '../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { gitIn } from '../src/sites/git/test-git.ts'
import { type Desktop, hasScreen, press } from './desktop.ts'
import { startWithSite } from './desktop-site.ts'

/** For visitors at home, in place of those abroad: their site needs no domain. */
async function publishAtHome(desktop: Desktop, says: (words: string) => Promise<void>): Promise<void> {
  await says('Where are your customers?')
  const boxes = `for (const box of document.querySelectorAll('[type="checkbox"]')) box.click()`
  await desktop.run(({ page }, script) => page()!.runScript(script), boxes)
  await press(desktop, 'Save and publish', '[role="dialog"]')
  await says('Building the website.')
}

async function finishBuild(told: string[]): Promise<void> {
  const [build] = /http\S+\//.exec(told.findLast((line) => line.includes('is being built'))!)!
  await fetch(`${build}SUCCESS`)
}

test.runIf(hasScreen)(
  'the first click asks where a site goes, and the next one brings a change there, which it saves on the way',
  async () => {
    const endpoint = await scriptedEndpoint()
    onTestFinished(() => void endpoint.close())
    endpoint.answer(() => ({ text: ['新增首页'] }))
    const { desktop, ask, root, told, says } = await startWithSite(endpoint.environment)
    /** The host believes only in the end of what it has seen begin. */
    const isSeen = () =>
      vi.waitFor(async () => {
        const { task } = await ask('/api/astro-visual-editor/repo', { action: 'publish-status', root, target: 'CN' })
        expect(task.message).toMatch(/^正在/)
      })
    await press(desktop, 'Sites')
    await says('Not online yet')
    await press(desktop, 'Publish: tea')
    await publishAtHome(desktop, says)
    await isSeen()
    await finishBuild(told)
    await says('Your website is online.')
    await press(desktop, 'Close', '[role="dialog"]')

    writeFileSync(path.join(root, 'index.html'), 'mine\n')
    await desktop.run(({ page }) => page()!.runScript(`window.dispatchEvent(new Event('focus'))`))
    await says('Changes not published')
    await press(desktop, 'Save and publish: tea')
    await says('Building the website.')
    expect(await desktop.run(({ page }) => page()!.runScript(`!document.querySelector('[role="dialog"]')`))).toBe(true)
    await isSeen()
    await finishBuild(told)
    await says('Published here')
    expect(gitIn(root)('log', '-1', '--format=%s %D')).toMatch(/^新增首页 HEAD -> master, origin\/master/)
    expect(told.filter((line) => line.includes('is being built'))).toHaveLength(2)
    expect(await desktop.run(({ ctx }) => ctx.tools.get('site_git')?.name)).toBe('site_git')
  },
  90_000,
)

test.runIf(hasScreen)(
  'a site that was being built when the application ended gets online, and is so without a network, too',
  async () => {
    const { desktop, restart, services, told, says } = await startWithSite()
    await press(desktop, 'Sites')
    await press(desktop, 'Publish: tea')
    // There is no language model, and nothing to save.
    await press(desktop, 'Continue anyway')
    await publishAtHome(desktop, says)

    const second = await restart()
    await press(second.desktop, 'Sites')
    await second.says('Building the website.')
    await finishBuild(told)
    await second.says('Online')

    await services.close()
    const third = await restart()
    await press(third.desktop, 'Sites')
    await third.says('Online')
    await third.says('/published/')
  },
  90_000,
)
