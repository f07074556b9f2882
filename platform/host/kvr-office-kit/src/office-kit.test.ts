import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chownSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import subprocess from '@kestrove-ai/kvr-subprocess-local'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { posixTest } from '../../../../tests/posix-test.ts'
import * as kit from './index.ts'
import type { OfficeDocument } from './office-kit.ts'

/** Puts "PDF:" before what it was given, and knows nothing to do with an empty document. */
const PROGRAM = `#!/bin/sh
for last; do :; done
test -s "$last" || { echo "cannot load" >&2; exit 0; }
{ printf PDF:; cat "$last"; } > "$(dirname "$last")/document.pdf"
`

posixTest('an installed office program makes PDFs, once for each version of a document', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'office-kit-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(path.join(folder, 'soffice'), PROGRAM, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubEnv('TMPDIR', folder)
  const root = new Context()
  await root.plugin(subprocess)
  await root.plugin(kit)
  await vi.waitFor(() => expect(root.get('officeKit')).toBeDefined())

  const read: string[] = []
  const convert = async (text: string, version: string) => {
    const source: OfficeDocument['source'] = {
      key: root.officeKit.sourceKey('it'),
      version,
      async read() {
        read.push(version)
        return { bytes: Buffer.from(text), version }
      },
    }
    return String(Buffer.from((await root.officeKit.toPdf({ extension: 'doc', priority: 'foreground', source })).pdf))
  }
  expect(await Promise.all([convert('one', '1'), convert('one', '1'), convert('two', '2')])).toEqual([
    'PDF:one',
    'PDF:one',
    'PDF:two',
  ])
  expect(read).toEqual(['1', '2'])
  await expect(convert('', '3')).rejects.toThrow('could not read this document. cannot load')

  const made = () => readdirSync(folder).filter((name) => name.startsWith('kvr-office-'))
  expect(made()).toHaveLength(1)
  // The system has cleared its temporary folder, and somebody else has taken the name since, which only root can try.
  const cleared = path.join(folder, made()[0]!)
  const settings = path.join('profile', 'user', 'registrymodifications.xcu')
  rmSync(cleared, { recursive: true })
  if (process.getuid!() === 0) {
    mkdirSync(path.dirname(path.join(cleared, settings)), { recursive: true })
    writeFileSync(path.join(cleared, settings), 'macros')
    chownSync(cleared, 1, 1)
  }
  expect(await convert('four', '4')).toBe('PDF:four')
  const own = made().filter((name) => path.join(folder, name) !== cleared)
  expect(own).toHaveLength(1)
  writeFileSync(path.join(folder, own[0]!, settings), '')
  expect(await convert('five', '5')).toBe('PDF:five')
  expect(readFileSync(path.join(folder, own[0]!, settings), 'utf8')).toContain('DisableMacrosExecution')
  await root.fiber.dispose()
  expect(made()).not.toContain(own[0])
})

const hasOffice = (() => {
  try {
    return Boolean(execFileSync('soffice', ['--version']))
  } catch {
    return false
  }
})()

test.runIf(hasOffice)('nothing is fetched for a document', async () => {
  const asked: (string | undefined)[] = []
  const server = createServer(({ url }, answer) => {
    asked.push(url)
    answer.end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  await root.plugin(subprocess)
  await root.plugin(kit)
  await vi.waitFor(() => expect(root.get('officeKit')).toBeDefined())
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/opened`
  const bytes = Buffer.from(`<html><link rel="stylesheet" href="${address}.css"><body background="${address}.png">Hi`)
  const source = { key: 'page', version: '1', read: async () => ({ bytes, version: '1' }) }
  const { pdf } = await root.officeKit.toPdf({ extension: 'doc', priority: 'foreground', source })
  expect([Buffer.from(pdf).toString('latin1', 0, 5), asked]).toEqual(['%PDF-', []])
})
