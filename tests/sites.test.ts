import { existsSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../src/common/test-folder.ts'
import { runnableProject } from '../src/sites/projects/test-project.ts'
import { machine, press } from './desktop.ts'

test('a folder is added to the sites, shown beside the conversation, stopped and let go', async () => {
  const { start } = machine({
    VELQUARIN_ACCOUNT_ID: 'mei',
    VELQUARIN_GATEWAY_API_KEY: 'key',
    // No newer editor is known.
    npm_config_registry: 'http://127.0.0.1:9',
  })
  const desktop = await start()
  await desktop.healthy()
  const pick = (folder: string) =>
    desktop.run(({ ctx }, path) => {
      ctx.get('desktopRuntime')!.pickDirectory = async () => ({ path, name: '' })
    }, folder)
  const says = (words: string) =>
    vi.waitFor(async () => {
      const text = await desktop.run(({ page }) => page()!.runScript<string>('document.body.innerText'))
      expect(text).toContain(words)
    })

  await press(desktop, 'Sites')
  await pick(testFolder())
  await press(desktop, 'Add folder')
  await says('This folder is not a site project')

  const root = runnableProject()
  const name = path.basename(root)
  await pick(root)
  await press(desktop, 'Add folder')
  await press(desktop, `Open: ${name}`)
  const shown = () =>
    desktop.run(({ page }) => page()!.runScript<string>(`document.querySelector('[name=kvr-visual-editor]')?.src`))
  const url = await vi.waitFor(async () => {
    const address = await shown()
    expect(address).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/$/)
    return address
  })
  expect(await (await fetch(url)).text()).toContain(name)

  await press(desktop, 'Sites')
  await says('Not online yet')
  await press(desktop, `More: ${name}`)
  await press(desktop, 'Stop')
  await vi.waitFor(() => expect(fetch(url)).rejects.toThrow())
  await press(desktop, `More: ${name}`)
  await press(desktop, 'Remove')
  await says(`Remove “${name}”?`)
  await press(desktop, 'Remove')
  await says('There are no sites yet.')
  expect(existsSync(root)).toBe(true)
})
