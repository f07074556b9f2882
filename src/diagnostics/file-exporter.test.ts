/*
 * Feeds records to a `FileExporter` whose sink merely collects level and line, so filtering and
 * wording are checked without a disk. The threshold comes from a stubbed settings service and
 * changes only when the matching event is emitted.
 */
import type { LogRecord } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { FileExporter, followLogLevel } from './file-exporter.ts'

function exporter() {
  const lines: [string, string][] = []
  return {
    lines,
    files: new FileExporter({ write: (level, line) => lines.push([level, line]), close: () => undefined }),
  }
}

/**
 * Built from local parts, so the expected text holds in every time zone.
 */
const NINE = new Date(2026, 0, 2, 9, 5, 3, 7).getTime()

test('a record becomes one line with its local time, under the threshold of the settings', () => {
  const { lines, files } = exporter()
  const host = new Context()
  let logLevel: unknown = 'warn'
  // `logLevel` is read at each call, so a later assignment reaches the exporter at its next look.
  host.provide('settings', { describe: () => [{ ns: 'desktop-shell' }], pageValues: () => ({ logLevel }) } as never)
  const say = (type: string) =>
    files.export({ type, name: 'agent', ts: NINE, content: ['said', { it: 1 }] } as LogRecord)
  say('debug')
  say('info')
  followLogLevel(host, files)
  say('info')
  logLevel = 'debug'
  // An event for another namespace is ignored: the threshold is still `warn`, and the next debug
  // record is dropped.
  host.emit('settings/document-updated', 'other')
  say('debug')
  host.emit('settings/document-updated', 'desktop-shell')
  say('debug')
  say('success')
  expect(lines).toEqual([
    ['info', '2026-01-02 09:05:03.007 [I] [agent] said {"it":1}'],
    ['debug', '2026-01-02 09:05:03.007 [D] [agent] said {"it":1}'],
  ])
})

test.each([
  ['session-title-service', 'Connection error.', '辅助任务：标题生成失败｜服务连接失败'],
  ['session-title-service', 'Error: no\nmodel', '辅助任务：标题生成失败｜no\nmodel'],
  ['agent', 'no', 'session "s1": automatic title generation failed: no'],
])('a title that could not be made, told by %s: %s', (name, cause, body) => {
  const { lines, files } = exporter()
  files.export({ type: 'warn', name, ts: NINE, content: [`session "s1": automatic title generation failed: ${cause}`] })
  expect(lines).toEqual([['warn', `2026-01-02 09:05:03.007 [W] [${name}] ${body}`]])
})
