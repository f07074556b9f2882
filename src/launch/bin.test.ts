import { spawnSync } from 'node:child_process'
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import manifest from '../../package.json' with { type: 'json' }
import { packageFile } from '../common/package-paths.ts'
import { testFolder } from '../common/test-folder.ts'
import { DESKTOP_CLI_HELP } from './bin.ts'

test.each([
  { args: ['--help'], status: 0, stdout: DESKTOP_CLI_HELP, stderr: '' },
  { args: ['-V'], status: 0, stdout: `${manifest.version}\n`, stderr: '' },
  {
    args: ['-h', '-V'],
    status: 1,
    stdout: '',
    stderr: `kvr-plugin-desktop: unknown arguments: -h -V\n${DESKTOP_CLI_HELP}`,
  },
])('$args, through the link of a package manager', ({ args, ...answer }) => {
  const command = path.join(testFolder(), 'kvr-desktop')
  symlinkSync(packageFile('src', 'launch', 'bin.ts'), command)
  const { status, stdout, stderr } = spawnSync(process.execPath, [command, ...args], { encoding: 'utf8' })
  expect({ status, stdout, stderr }).toEqual(answer)
})
