import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { writeFiles } from '../src/common/test-folder.ts'
import { gitIn } from '../src/sites/git/test-git.ts'
import { hasScreen } from './desktop.ts'
import { startWithSite } from './desktop-site.ts'

test.runIf(hasScreen)(
  'a site that has come with programs is updated once its user trusts it',
  async () => {
    const { desktop, ask, root, site } = await startWithSite()
    writeFiles(root, { '.gitattributes': '* filter=own\n' })
    gitIn(root)('config', 'filter.own.clean', 'touch .git/ran; cat')
    const answerWith = (button: string) =>
      desktop.run(({ ctx }, button) => {
        ctx.get('desktopRuntime')!.trustsRepository = async ({ detail, buttons }) => {
          return detail!.includes('• filter.own.clean = touch .git/ran; cat\n') && buttons[0] === button
        }
      }, button)
    const update = () => ask('/api/velquarin-site-git', { action: 'maintain', siteId: site.siteId })
    const look = () => ask('/api/astro-visual-editor/repo', { action: 'status', root })
    const hasRun = () => existsSync(path.join(root, '.git/ran'))
    await answerWith('Cancel')
    const message = expect.stringContaining('have not allowed')
    expect(await update()).toMatchObject({ status: 'error', message })
    await answerWith('Trust')
    expect(await look()).toMatchObject({ status: 'failed', isUntrusted: true })
    expect(hasRun()).toBe(false)
    await update()
    expect(await look()).toMatchObject({ status: 'repo', repo: { changed: 1 } })
    expect(hasRun()).toBe(true)
  },
  90_000,
)
