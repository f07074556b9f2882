import { expect, test, vi } from 'vitest'
import type { WindowsVolume } from './windows-volume.ts'
import { diagnoseWindowsVolumes, evaluateWindowsWorkspaceVolume, formatWindowsVolumeConcern } from './windows-volume.ts'

const volume = (fileSystem: string, driveType: number) => async (): Promise<WindowsVolume> => ({
  root: 'D:\\',
  fileSystem,
  driveType,
})
const lost = async () => Promise.reject(new Error('gone'))

test.each([
  [volume('NTFS', 3), 'allow', undefined],
  [volume('REFS', 3), 'allow', undefined],
  [volume('NTFS', 2), 'confirm', 'removable drives can disconnect'],
  [volume('EXFAT', 2), 'block', 'EXFAT does not provide the NTFS-style ACL and junction behavior Velquarin relies on'],
  [volume('NTFS', 4), 'block', 'network drives can reject'],
  [volume('NTFS', 6), 'block', 'Windows drive type 6 is not a fixed local volume'],
  [lost, 'block', 'could not inspect the Windows volume (gone)'],
])('%# a workspace needs access rights, links and a disk that stays', async (query, action, reason) => {
  const decision = await evaluateWindowsWorkspaceVolume('win32', 'D:\\work', query)
  expect(decision.action).toBe(action)
  if (decision.action !== 'allow') expect(decision.concern.reason).toContain(reason)
  expect(await evaluateWindowsWorkspaceVolume('darwin', '/Volumes/D', query)).toEqual({ action: 'allow' })
})

test('each path is inspected once for each label, and its concern names what is known', async () => {
  const query = vi.fn(lost)
  const entries = [
    { label: 'home', path: 'D:\\Home' },
    { label: 'home', path: 'd:\\work\\..\\home' },
    { label: 'install', path: '\\\\server\\share\\Home' },
  ]
  const concerns = await diagnoseWindowsVolumes('win32', entries, query)
  expect(query).toHaveBeenCalledTimes(2)
  expect(concerns.map(formatWindowsVolumeConcern)).toEqual([
    'home: could not inspect the Windows volume (gone) (path=D:\\Home; root=D:\\)',
    'install: could not inspect the Windows volume (gone) (path=\\\\server\\share\\Home; root=\\\\server\\share\\)',
  ])
  const [known] = await diagnoseWindowsVolumes('win32', entries, volume('FAT32', 3))
  expect(formatWindowsVolumeConcern(known!)).toMatch(/ \(path=D:\\Home; root=D:\\; fs=FAT32; driveType=3\)$/)
})
