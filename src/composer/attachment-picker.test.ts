/*
 * Checks which chosen paths become attachments with bytes, which stay mere paths, and what refuses
 * a whole pick. The dialog is a mock and the platform a parameter, so both forms of the dialog can
 * be tested on one system.
 */
import { execFileSync } from 'node:child_process'
import { truncateSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { pickAttachments } from './attachment-picker.ts'

const choose = (...paths: string[]) => vi.fn(async () => ({ cancelled: false, paths }))

test('images come with their bytes, everything else by its path, and what is too much fails as a whole', async () => {
  const folder = testFolder({
    'one.PNG': 'png',
    'notes.txt': 'text',
    'large.jpg': '',
    'larger.webp': '',
    'disk.iso': '',
  })
  const [image, text, large, larger, disk] = ['one.PNG', 'notes.txt', 'large.jpg', 'larger.webp', 'disk.iso'].map(
    (name) => path.join(folder, name),
  ) as [string, string, string, string, string]
  // The image is chosen twice and must come back once, in the place of its first mention.
  const dialog = choose(image, text, image, folder)
  const [picked, ...others] = await pickAttachments('darwin', true, dialog)
  expect(dialog).toHaveBeenCalledWith({ title: '添加文件或文件夹', files: true, folders: true, multiple: true })
  expect(picked).toMatchObject({ path: image, name: 'one.PNG', directory: false, image: { type: 'image/png' } })
  expect(await picked!.image!.bytes.text()).toBe('png')
  expect(others).toEqual([
    { path: text, name: 'notes.txt', directory: false },
    { path: folder, name: path.basename(folder), directory: true },
  ])

  // Each empty file grows to 200 MiB. One image fits in the budget of 256 MiB, two would need 400
  // MiB, and disk.iso has no image type, so it uses none of it.
  for (const file of [large, larger, disk]) truncateSync(file, 200 * 1024 * 1024)
  expect(await pickAttachments('linux', false, choose(large, disk))).toHaveLength(2)
  await expect(pickAttachments('linux', false, choose(large, larger))).rejects.toThrow('exceed the picker memory limit')
  // One over the limit of 256, counted before repeated paths are merged.
  await expect(pickAttachments('linux', false, choose(...Array(257).fill(text)))).rejects.toThrow('Too many')
  expect(await pickAttachments('linux', false, async () => ({ cancelled: true, paths: [] }))).toEqual([])
})

test.skipIf(process.platform === 'win32')('what is neither a file nor a folder can be no attachment', async () => {
  const pipe = path.join(testFolder(), 'pipe.png')
  // The name ends like an image, but the kind of file is checked before anything opens it.
  execFileSync('mkfifo', [pipe])
  await expect(pickAttachments('linux', false, choose(pipe))).rejects.toThrow('Unsupported attachment')
})
