import { expect, test } from 'vitest'
import { hasScreen, press } from './desktop.ts'
import { startWithSite } from './desktop-site.ts'

test.runIf(hasScreen)(
  'a site of the cloud is published from the page, and its build followed to the end',
  async () => {
    const { desktop, told, says } = await startWithSite()
    await press(desktop, 'Sites')
    await press(desktop, 'More: tea')
    await press(desktop, 'Publish')
    await press(desktop, 'Publish', '[aria-label="In mainland China"]')
    await says('Waiting for its turn…')
    await says('Being built…')
    const [build] = /http\S+\//.exec(told.at(-1)!)!
    await fetch(`${build}SUCCESS`)
    await says('Published.')
    await says('Visit')
    expect(await desktop.run(({ ctx }) => ctx.tools.get('site_git')?.name)).toBe('site_git')
  },
  90_000,
)
