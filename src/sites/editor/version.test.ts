import { existsSync, readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../../common/test-folder.ts'
import { LocalSiteInstallError } from '../errors.ts'
import { realSubprocess, testNpm } from '../runtime/test-processes.ts'
import { latestNewSiteEditorVersion, lockNewSiteEditor } from './version.ts'

const operation = (signal = new AbortController().signal) => ({ signal, progress: vi.fn() })

const INVALID = 'npm registry 的 latest 无效或为预发布版本，请检查 registry 后重试；未回退旧版。'
const UNKNOWN = '无法确认可视化编辑器最新稳定版，请检查网络或 npm registry 后重试；未回退旧版。'

test.each([
  [`console.log('"1.2.3"')`, '1.2.3'],
  [`console.log('"1.2.3+build.7"')`, '1.2.3+build.7'],
  [`console.log('"1.2.3-beta.1"')`, new LocalSiteInstallError(INVALID)],
  [`console.log('"01.2.3"')`, new LocalSiteInstallError(INVALID)],
  [`console.log('"v1.2.3"')`, new LocalSiteInstallError(INVALID)],
  ['', new LocalSiteInstallError(UNKNOWN)],
  ['process.exitCode = 1', new LocalSiteInstallError(UNKNOWN)],
])('a new site has the newest editor or none: %s', async (program, expected) => {
  const npm = testNpm(`require('node:fs').writeFileSync(process.argv.at(-1) + '/asked', ''); ${program}`)
  const { progress, ...rest } = operation()
  const version = latestNewSiteEditorVersion(testFolder(), npm, await realSubprocess(), { progress, ...rest })
  if (typeof expected === 'string') {
    expect(await version).toBe(expected)
    expect(progress).toHaveBeenLastCalledWith('dependencies', `可视化编辑器最新稳定版：${expected}`)
  } else {
    await expect(version).rejects.toThrow(expected)
  }
  expect(readdirSync(npm.options.stateDir).sort()).toEqual(['npm.cjs', 'preload.mjs'])
})

test('a cancelled look at the registry fails with the reason of its caller', async () => {
  const npm = testNpm(`require('node:fs').writeFileSync('asked', ''); setInterval(() => {}, 1000)`)
  const [root, caller] = [testFolder(), new AbortController()]
  const version = latestNewSiteEditorVersion(root, npm, await realSubprocess(), operation(caller.signal))
  const failure = expect(version).rejects.toThrow('enough')
  await vi.waitFor(() => expect(existsSync(path.join(root, 'asked'))).toBe(true))
  caller.abort(new Error('enough'))
  await failure
})

test.each(['1.2.3', '1.2.2'])('an editor that npm has locked as %s is the one that was asked for', async (locked) => {
  const npm = testNpm(`
    const fs = require('node:fs')
    if (process.argv[2] === 'view') return console.log('"1.2.3"')
    const [name, version] = [process.argv[3].slice(0, -6), '${locked}']
    const root = { dependencies: { [name]: '1.2.3' } }
    fs.writeFileSync('package.json', JSON.stringify(root))
    fs.writeFileSync('package-lock.json', JSON.stringify({ packages: { '': root, ['node_modules/' + name]: { version } } }))`)
  const root = testFolder()
  const pin = lockNewSiteEditor(root, npm, await realSubprocess(), operation())
  if (locked !== '1.2.3') return await expect(pin).rejects.toThrow('最新编辑器的 manifest 与 lock 版本不一致')
  await pin
  expect(readFileSync(path.join(root, 'package.json'), 'utf8')).toContain('"@velquarin/astro-visual-editor":"1.2.3"')
})
