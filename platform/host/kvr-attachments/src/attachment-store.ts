import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { IMAGE_LIMITS, type Sentence } from '@kestrove-ai/kvr-api-remotes'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { ImageAttachment } from '@kestrove-ai/kvr-session'
import { z } from 'zod'
import { imageFormat } from './image-format.ts'

const ID = /[0-9a-f-]{36}/g
const MODES = { mode: 0o600, dirMode: 0o700 }

const Image = z.object({
  attachmentId: z.string(),
  mediaType: z.string(),
  bytes: z.number(),
  width: z.number(),
  height: z.number(),
  name: z.string().optional(),
})

/** The service `attachments`: the images that messages carry. */
export interface Attachments {
  /** What a message can carry. */
  readonly limits: typeof IMAGE_LIMITS
  /** Fails with a sentence for the user when no message could carry the image. Its bytes say what kind it is. */
  saveImage(image: { data: Uint8Array; mediaType?: string; name?: string }): Promise<ImageAttachment>
  /** Nothing when there is no such image. */
  find(id: string): Promise<ImageAttachment | undefined>
  read(id: string): Promise<Buffer | undefined>
}

/** Keeps each image in a file of its own, beside its record. */
export class AttachmentStore implements Attachments {
  readonly limits = IMAGE_LIMITS
  readonly #root: string
  readonly #drafts: string
  /** Saved by this process and not part of any conversation yet. */
  readonly #unsent = new Set<string>()

  /** `drafts` is a file whose text names the images of drafts. */
  constructor(root: string, drafts: string) {
    this.#root = root
    this.#drafts = drafts
  }

  async saveImage({ data, name }: { data: Uint8Array; name?: string }): Promise<ImageAttachment> {
    const { maxImageBytes, maxImageDimension, maxImagePixels } = IMAGE_LIMITS
    if (data.byteLength > maxImageBytes) {
      throw new Error(`An image can have at most ${maxImageBytes / 1024 / 1024} MB.` satisfies Sentence)
    }
    const format = imageFormat(Buffer.from(data.buffer, data.byteOffset, data.byteLength))
    if (!format) throw new Error('Only PNG, JPEG, WebP and GIF images can be attached.' satisfies Sentence)
    const { width, height } = format
    if (Math.max(width, height) > maxImageDimension || width * height > maxImagePixels) {
      throw new Error(`An image of ${width} × ${height} pixels is too large.` satisfies Sentence)
    }
    const image: ImageAttachment = { attachmentId: randomUUID(), ...format, bytes: data.byteLength, name }
    this.#unsent.add(image.attachmentId)
    await writeFileAtomic(this.#file(image.attachmentId), data, MODES)
    // Only now is it there: whoever asks for an image asks for its record first.
    await writeFileAtomic(this.#file(image.attachmentId, '.json'), JSON.stringify(image), MODES)
    return image
  }

  async find(id: string): Promise<ImageAttachment | undefined> {
    const record = await readIfThere(this.#file(id, '.json'))
    return record && readRecord(record.toString())
  }

  async read(id: string): Promise<Buffer | undefined> {
    return readIfThere(this.#file(id))
  }

  /** From now on the conversation's log speaks for the image. */
  markSent(id: string): void {
    this.#unsent.delete(id)
  }

  /** Removes every image that is in none of the conversations and in no draft, unless nobody knows all of them. */
  async removeUnused(findUsed: () => Promise<ReadonlySet<string> | undefined>): Promise<void> {
    const names = await readdir(this.#root).catch(() => [])
    if (!names.length) return
    const drafts = (await readIfThere(this.#drafts))?.toString() ?? ''
    const shown = await findUsed()
    if (!shown) return
    const used = shown.union(new Set(drafts.match(ID)))
    for (const name of names) {
      // Also of what is only being written, or never was to its end.
      const [id = ''] = name.match(ID) ?? []
      if (!used.has(id) && !this.#unsent.has(id)) await rm(path.join(this.#root, name), { force: true })
    }
  }

  /** Ids come from outside, and none of them may lead elsewhere. */
  #file(id: string, extension = ''): string {
    if (!/^[0-9a-f-]{36}$/.test(id)) throw new Error('invalid attachment id')
    return path.join(this.#root, id + extension)
  }
}

function readRecord(text: string): ImageAttachment | undefined {
  try {
    return Image.parse(JSON.parse(text))
  } catch {
    return undefined
  }
}

async function readIfThere(file: string): Promise<Buffer | undefined> {
  return readFile(file).catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
}
