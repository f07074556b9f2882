import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { userInfo } from 'node:os'
import path from 'node:path'
import { ARCHIVE_SEGMENT } from 'desktop-webview/constants'
import { expect, test } from 'vitest'
import { machine } from './desktop.ts'

// On other systems a release tells the user's other programs of itself.
const canTry = process.platform === 'linux' && userInfo().shell?.endsWith('/bash')

test.runIf(canTry)(
  'a release finds the tools of the login shell, and the models that subagents were allowed earlier',
  async () => {
    const { start, home, hostHome } = machine()
    symlinkSync(path.resolve('.'), path.join(home, ARCHIVE_SEGMENT))
    writeFileSync(path.join(home, '.bash_profile'), 'export PATH="$HOME/tools:$PATH" NVM_DIR=/nvm')
    writeFileSync(
      path.join(hostHome, 'settings.yaml'),
      'subagent-model-selection: { enabled: true, allowedModels: [{ provider: kestrove, model: fast }] }',
    )
    const patch = path.join(hostHome, 'ravlin.patch.yml')
    const subagents = path.join(hostHome, 'subagents.mjs')
    writeFileSync(subagents, 'export const apply = () => undefined')
    const config = { enabled: false, allowedModels: [] }
    const rows = [{ insert: [{ id: 'subagent-model-selection-settings', name: subagents, config }] }]
    writeFileSync(patch, JSON.stringify([...JSON.parse(readFileSync(patch, 'utf8')), ...rows]))

    const desktop = await start(
      { KVR_HOME: path.relative('', hostHome) },
      path.join(home, ARCHIVE_SEGMENT, 'lib', 'main.js'),
    )
    await desktop.healthy()
    const found = await desktop.run(({ ctx }) => ({
      home: process.env.KVR_HOME,
      tools: process.env.PATH?.includes(`${process.env.HOME}/tools:`),
      nvm: process.env.NVM_DIR,
      subagents: ctx
        .get('settings')
        ?.describe()
        .find(({ ns }) => ns === 'subagent-model-selection-settings')?.value,
    }))
    expect(found).toEqual({
      home: hostHome,
      tools: true,
      nvm: '/nvm',
      subagents: { enabled: true, allowedModels: [{ provider: 'kestrove', model: 'fast' }] },
    })
  },
)
