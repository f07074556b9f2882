import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod } from '@kestrove-ai/kvr-api-remotes'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import { offerFiles } from './named-files.ts'

posixTest(
  'files of the conversation are found by a part of their path, those whose name begins with it first',
  async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'named-files-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    const added = '.velquarin/attachments/1/plan.pdf'
    const files = [
      'plan.md',
      'src/My plan.md',
      'src/deep/Plans.ts',
      'plan/a.txt',
      '.plan',
      '.git/plan',
      'a"plan.md',
      added,
      '第10章.md',
      '第9章.md',
    ]
    for (const file of files) {
      mkdirSync(path.dirname(path.join(folder, file)), { recursive: true })
      writeFileSync(path.join(folder, file), '')
    }
    const root = new Context()
    let find: RemoteMethod | undefined
    root.provide('sessions', { open: async (id: string) => id } as never)
    root.provide('workingDirectory', { ensure: async () => folder } as never)
    root.provide('remotes', {
      register(_name, methods) {
        find = methods.find
        return () => undefined
      },
    })
    offerFiles(root)

    const named = (words: string) => find!({ signal: AbortSignal.timeout(5000) }, 'one', words)
    expect(await named('Plan')).toEqual(['plan.md', 'src/deep/Plans.ts', added, 'src/My plan.md', 'plan/a.txt'])
    expect(await named('')).toEqual(['plan.md', '第9章.md', '第10章.md', added])
    expect(await named('nothing')).toEqual([])

    // As many photos as gather in years.
    mkdirSync(path.join(folder, 'photos'))
    for (let index = 10_000; index < 35_000; index += 1) writeFileSync(path.join(folder, 'photos', `${index}.jpg`), '')
    for (let index = 10_000; index < 35_000; index += 1250)
      expect(await named(String(index))).toEqual([`photos/${index}.jpg`])
    // The computer has become busy since.
    let now = performance.now()
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 10_000))
    onTestFinished(() => clock.mockRestore())
    expect(await named('34999')).toEqual(['photos/34999.jpg'])
  },
)
