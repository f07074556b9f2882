import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'

const folder = mkdtempSync(path.join(tmpdir(), 'webview-crash-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function run(version: string, then: string) {
  const script = `
    const { app, startCrashDumps } = await import(${JSON.stringify(new URL('../lib/index.js', import.meta.url).href)})
    app.setPath('crashDumps', ${JSON.stringify(folder)})
    startCrashDumps({ extra: { version: '${version}' } })
    ${then}`
  const env = { ...process.env, API_KEY: 'sesame' }
  return spawnSync(process.execPath, ['--max-old-space-size=30', '--input-type=module', '-e', script], { env }).pid
}

test('a main process that ran out of memory leaves a dump with its number, its time and what was told of it', () => {
  const before = Math.floor(Date.now() / 1000)
  const pid = run(
    '1.2.3',
    `const { Worker } = await import('node:worker_threads')
    const worker = new Worker('setInterval(() => undefined, 1000)', { eval: true })
    await new Promise((resolve) => worker.once('online', resolve))
    for (const kept = []; ; ) kept.push(Array(1e5).fill({}))`,
  )
  run('1.2.4', '')
  const dumps = readdirSync(folder).filter((name) => name !== 'extra.json')
  expect(dumps).toEqual([expect.stringMatching(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}\.dmp$/)])
  const dump = readFileSync(path.join(folder, dumps[0]!))
  const number = (at: number) => dump.readUInt32LE(at)
  expect(dump.toString('latin1', 0, 4)).toBe('MDMP')
  expect(number(20)).toBeGreaterThanOrEqual(before)
  const streams = Array.from({ length: number(8) }, (_, index) => number(12) + index * 12)
  const stream = (type: number) => {
    const entry = streams.find((at) => number(at) === type)!
    return dump.subarray(number(entry + 8), number(entry + 8) + number(entry + 4))
  }
  expect([stream(15).readUInt32LE(4) & 1, stream(15).readUInt32LE(8)]).toEqual([1, pid])
  const comment = JSON.parse(stream(10).toString().replace(/\0$/, ''))
  expect([comment.extra, comment.report.header.processId]).toEqual([{ version: '1.2.3' }, pid])
  expect(comment.report.workers).toHaveLength(1)
  expect(dump.includes('sesame')).toBe(false)
})
