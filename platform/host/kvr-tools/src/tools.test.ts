import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Agent } from '@kestrove-ai/kvr-agent'
import subprocess from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { z } from 'zod'
import * as plugin from './index.ts'
import { defineTool } from './index.ts'

let folder: string
let root: Context
let agent: Agent

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'tools-'))
  root = new Context()
  root.provide('workingDirectory', { ensure: async () => folder, get: () => folder })
  await root.plugin(subprocess)
  await root.plugin(plugin)
  agent = { ctx: root.isolate('agent') } as unknown as Agent
})
afterEach(async () => {
  await root.fiber.dispose()
  rmSync(folder, { recursive: true })
})

async function run(name: string, input: unknown, signal = new AbortController().signal) {
  const { text, failed } = await root.tools.execute({ callId: '1', name, input, agent, signal })
  return failed ? `FAILED ${text}` : text
}

test('files are written, read in pieces and changed where they are meant to be', async () => {
  await run('write', { path: 'a/b.txt', content: 'one\r\ntwo\r\nthree\r\ntwo' })
  const file = path.join(folder, 'a', 'b.txt')
  expect(await run('read', { path: 'a/b.txt', offset: 2, limit: 1 })).toBe(
    'two\r\n[4 lines in all; go on with offset 3.]',
  )
  expect(await run('edit', { path: file, oldText: 'two\nthree', newText: '2\n$&' })).toBe(`Changed ${file}.`)
  expect(readFileSync(file, 'utf8')).toBe('one\r\n2\r\n$&\r\ntwo')
  await run('write', { path: file, content: 'x x' })
  expect(await run('edit', { path: file, oldText: 'x', newText: 'y' })).toContain(
    'FAILED The old text stands in the file 2',
  )
  expect(await run('edit', { path: file, oldText: 'z', newText: 'y' })).toContain('FAILED The old text does not stand')
  await run('edit', { path: file, oldText: 'x', newText: 'y', all: true })
  expect(readFileSync(file, 'utf8')).toBe('y y')
  writeFileSync(file, Buffer.from([1, 0, 2]))
  expect(await run('read', { path: file })).toContain('is not a text file')
  expect(await run('read', { path: 'none' })).toContain('FAILED ENOENT')
})

test('files are found by path and by content, but not inside packages', async () => {
  for (const name of ['src', 'node_modules/x']) {
    mkdirSync(path.join(folder, name), { recursive: true })
    writeFileSync(path.join(folder, name, 'a.ts'), 'first\n  const a = f(x)\n')
  }
  expect(await run('list', {})).toBe('node_modules/\nsrc/')
  expect(await run('list', { pattern: '**/*.ts' })).toBe('src/a.ts')
  expect(await run('search', { text: 'f(x)' })).toBe('src/a.ts:2: const a = f(x)')
  expect(await run('search', { text: 'f(y)' })).toBe('Nothing found.')
  expect(await run('list', { path: 'none' })).toContain('FAILED ENOENT')
})

test.each([
  ['pwd; echo oops >&2', undefined, (text: string) => expect(text).toBe(`${folder}\n\noops`)],
  ['true', undefined, (text: string) => expect(text).toBe('[Done, without output.]')],
  ['echo no; exit 7', undefined, (text: string) => expect(text).toBe('no\n[Failed with exit code 7.]')],
  ['echo slow; sleep 60', 300, (text: string) => expect(text).toBe('slow\n[Stopped after 300 ms.]')],
  ['seq 20000; echo end', undefined, (text: string) => expect(text).toMatch(/^\[The beginning is left out.\].*end$/s)],
])('the shell says how "%s" went', async (command, timeoutMs, check) => {
  check(await run('bash', { command, timeoutMs }))
})

test('every failure is an answer for the model, except a stop', async () => {
  root.tools.register(
    defineTool({
      name: 'wait',
      description: '',
      parameters: z.object({ for: z.string() }),
      execute: () => new Promise<never>(() => undefined),
      timeoutMs: 20,
    }),
  )
  expect(await run('fly', {})).toBe('FAILED There is no tool named fly.')
  expect(await run('wait', '{"for": ')).toContain('FAILED The arguments do not fit wait:')
  expect(await run('wait', { for: 'ever' })).toBe('FAILED wait took longer than 20 ms and was stopped.')
  await expect(run('wait', { for: 'ever' }, AbortSignal.abort({ kind: 'user' }))).rejects.toEqual({ kind: 'user' })

  root.on(
    'tools/execute',
    async ({ name }, next) => {
      if (name === 'wait') throw new Error('Not today.')
      return `${await next()}!`
    },
    { global: true },
  )
  expect(await run('wait', { for: 'ever' })).toBe('FAILED Not today.')
  expect(await run('bash', { command: 'echo hi' })).toBe('hi!')
})

test('an agent has the common tools that it may use, and its own', () => {
  const tool = { description: '', parameters: z.object({}), execute: () => '' }
  root.tools.register({ ...tool, name: 'secret', allows: (asking) => asking !== agent })
  const own = root.tools.extend()
  const release = own.register({ ...tool, name: 'own' })
  const names = () => own.describe(agent).map(({ name }) => name)
  expect(names()).toEqual(['read', 'write', 'edit', 'list', 'search', 'bash', 'own'])
  expect(root.tools.get('secret', agent)).toBeUndefined()
  expect(root.tools.get('own')).toBeUndefined()
  release()
  expect(names()).not.toContain('own')
})
