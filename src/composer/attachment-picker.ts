import { openAsBlob } from 'node:fs'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import type { OpenDialogOptions } from 'desktop-webview'

/** As it travels to the page, which receives the bytes of a blob. */
export interface PickedAttachment {
  path: string
  name: string
  directory: boolean
  image?: { type: string; bytes: Blob }
}

const MAX_ATTACHMENTS = 256
const MAX_IMAGE_BYTES = 256 * 1024 * 1024

export const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.bmp': 'image/bmp',
  '.svg': 'image/svg+xml',
  '.avif': 'image/avif',
  '.heic': 'image/heic',
  '.heif': 'image/heif',
  '.tif': 'image/tiff',
  '.tiff': 'image/tiff',
  '.ico': 'image/x-icon',
}

/** Lets the user choose what to attach. Images come with their bytes, everything else stays a path. */
export async function pickAttachments(
  platform: string,
  chinese: boolean,
  openDialog: (options: OpenDialogOptions) => Promise<{ cancelled: boolean; paths: string[] }>,
): Promise<PickedAttachment[]> {
  // Only there one dialog can offer both.
  const folders = platform === 'darwin'
  const title = chinese ? `添加文件${folders ? '或文件夹' : ''}` : `Add files${folders ? ' or folders' : ''}`
  const { cancelled, paths } = await openDialog({ title, files: true, folders, multiple: true })
  if (cancelled) return []
  if (paths.length > MAX_ATTACHMENTS) throw new Error('Too many selected attachments')
  const picked: PickedAttachment[] = []
  let budget = MAX_IMAGE_BYTES
  for (const file of new Set(paths)) {
    const attachment = await attachmentOf(file, budget)
    budget -= attachment.image?.bytes.size ?? 0
    picked.push(attachment)
  }
  return picked
}

async function attachmentOf(file: string, budget: number): Promise<PickedAttachment> {
  const status = await stat(file)
  const directory = status.isDirectory()
  if (!directory && !status.isFile()) throw new Error('Unsupported attachment')
  const attachment = { path: file, name: path.basename(file) || file, directory }
  const type = IMAGE_TYPES[path.extname(file).toLowerCase()]
  if (directory || !type) return attachment
  // The bytes are read when they are sent, piece by piece. A file that has changed by then fails the whole pick.
  const bytes = await openAsBlob(file, { type })
  if (bytes.size > budget) throw new Error('Selected images exceed the picker memory limit')
  return { ...attachment, image: { type, bytes } }
}
