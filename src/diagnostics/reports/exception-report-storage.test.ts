/*
 * Puts the file storage to work on real temporary folders: what it leaves on the disk, what `load`
 * returns and clears away, and when it refuses a folder. Loading goes through a storage object
 * made for that moment, so what it returns comes from the disk. A report is built from one digit,
 * which makes it easy to let a file name and the identifier inside it agree or differ.
 */
import { linkSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import type { StoredExceptionReport } from './exception-report.ts'
import { FileExceptionReportStorage } from './exception-report-storage.ts'

/**
 * Sixty-four equal digits are valid hexadecimal, so every digit gives an identifier that the
 * storage accepts.
 */
const id = (digit: string) => `desktop-${digit.repeat(64)}`
const report = (digit: string, summary = 'x'): StoredExceptionReport => ({
  version: 2,
  id: id(digit),
  owner: 'a'.repeat(64),
  time: 0,
  client: { appName: 'vlq-desktop', appVersion: '1', osName: 'Linux', osVersion: '6' },
  code: 'UNKNOWN',
  model: 'unknown',
  events: [],
  exceptionType: 'plugin_error',
  summary,
  attempts: 0,
  nextAt: 0,
  stopped: false,
})

posixTest('reports are kept in private files until they are removed', async () => {
  const folder = path.join(testFolder(), 'a/reports')
  const storage = new FileExceptionReportStorage(folder)
  await storage.put(report('1', 'first'))
  // Replaces the file of the line before, since both have the same identifier: only the summary
  // `x` is read back.
  await storage.put(report('1'))
  await storage.put(report('2'))
  await storage.remove(id('2'))
  // The file is gone by now, and removing it again must not fail.
  await storage.remove(id('2'))
  const { salt, entries } = await new FileExceptionReportStorage(folder).load()
  expect(entries).toEqual([report('1')])
  expect(await storage.salt()).toBe(salt)
  // The folder itself, then its two files: report 1 and the salt. The mask leaves the permission
  // bits alone, without those for the kind of file.
  const modes = [folder, ...readdirSync(folder).map((name) => path.join(folder, name))]
  expect(modes.map((file) => (statSync(file).mode & 0o777).toString(8))).toEqual(['700', '600', '600'])
  // The summary alone has the 65,536 bytes that a report may have, so the JSON around it exceeds
  // the limit.
  await expect(storage.put(report('3', 'x'.repeat(65_536)))).rejects.toThrow('report too large')
  await expect(storage.remove('../x')).rejects.toThrow('invalid report identifier')
})

test('whatever else lies there is no report, and goes only when it is a file of the name of one', async () => {
  const folder = testFolder({ victim: JSON.stringify(report('5')) })
  const reports = path.join(folder, 'reports')
  const uuid = '0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b'
  // Only the first entry is a report. The second holds the identifier of another file, the third
  // breaks off, the fourth is one byte too long, and the sixth name is a folder. Both names with a
  // 7 fit the pattern of broken-off writes; `other.tmp` doesn't.
  writeFiles(reports, {
    [`${id('1')}.json`]: report('1'),
    [`${id('2')}.json`]: report('1'),
    [`${id('3')}.json`]: '{"version":',
    [`${id('4')}.json`]: ' '.repeat(65_537),
    [`${id('6')}.json/file`]: '',
    [`${id('7')}.${uuid}.tmp`]: '',
    [`.${id('7')}.json.12.${uuid}.tmp`]: '',
    'other.tmp': '',
  })
  // `lstat` sees the link and not its target, so the link is neither read nor removed.
  symlinkSync('../victim', path.join(reports, `${id('5')}.json`))
  writeFileSync(path.join(folder, 'twice'), JSON.stringify(report('8')))
  // A second name raises the link count to 2, which `read` refuses. Yet it is a plain file, so
  // this name is removed, and `twice` still holds the content.
  linkSync(path.join(folder, 'twice'), path.join(reports, `${id('8')}.json`))
  const { entries } = await new FileExceptionReportStorage(reports).load()
  expect(entries).toEqual([report('1')])
  const kept = [`${id('1')}.json`, `${id('5')}.json`, `${id('6')}.json`, 'installation-salt', 'other.tmp']
  expect(readdirSync(reports).sort()).toEqual(kept)
  expect(readdirSync(folder).sort()).toEqual(['reports', 'twice', 'victim'])
})

test('neither a link in place of the folder nor another salt is taken', async () => {
  // The length is right, but a salt has lowercase digits only.
  const folder = testFolder({ 'real/installation-salt': `${'A'.repeat(64)}` })
  symlinkSync('real', path.join(folder, 'link'))
  await expect(new FileExceptionReportStorage(path.join(folder, 'link')).load()).rejects.toThrow(
    'unsafe report directory',
  )
  await expect(new FileExceptionReportStorage(path.join(folder, 'real')).load()).rejects.toThrow('invalid report salt')
})
