import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RemoteMethod } from '@kestrove-ai/kvr-api-remotes'
import * as fs from '@kestrove-ai/kvr-fs'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { offerOutputs } from './outputs.ts'

test('the page opens what an agent has made, and nothing else; what may be a program is only shown', async () => {
  const cwd = mkdtempSync(path.join(tmpdir(), 'outputs-'))
  onTestFinished(() => rmSync(cwd, { recursive: true }))
  const made = ['report.pdf', 'run.sh', 'gone.pdf']
  for (const name of ['report.pdf', 'run.sh', 'private.pdf']) writeFileSync(path.join(cwd, name), '')
  const card = (kind: string, paths: string[]) => ({
    kind,
    title: '',
    locations: paths.map((file) => ({ path: file })),
  })
  const events = [
    { type: 'assistant/message', data: { message: { content: [{ type: 'tool-call', card: card('edit', made) }] } } },
    { type: 'tool/result', data: { result: { card: card('read', ['private.pdf']) } } },
  ]
  const root = new Context()
  await root.plugin(fs)
  root.provide('sessions', { open: async () => ({ header: { cwd }, events }) } as never)
  let open: RemoteMethod | undefined
  root.provide('remotes', {
    register(_name, methods) {
      open = methods.open
      return () => undefined
    },
  })
  const opened: string[] = []
  offerOutputs(root, async (target) => void opened.push(target))

  const ask = (file: string) => open!({ signal: AbortSignal.timeout(5000) }, 'one', file) as Promise<void>
  await ask('report.pdf')
  await ask('run.sh')
  expect(opened).toEqual([path.join(cwd, 'report.pdf'), cwd])
  await expect(ask('gone.pdf')).rejects.toThrow('gone.pdf no longer exists.')
  await expect(ask('private.pdf')).rejects.toThrow('This file is no output.')
  expect(opened).toHaveLength(2)
})
