import { ATTACHMENTS_PATH, IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import { fileSizeText } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ImageAttachment } from '@kestrove-ai/kvr-session'

/** An image of a message that is not sent. */
export interface DraftAttachment {
  id: string
  kind: 'image'
  file: File
  previewUrl: string
}

export interface UploadRecord {
  status: 'uploading' | 'ready' | 'failed'
  /** Why the host refused the image; without one, trying again may help. */
  reason?: string
}

type Upload = (file: File, signal: AbortSignal) => Promise<ImageAttachment | { message: string }>

/** The images of all drafts, on their way to the host. They stay while the user looks elsewhere. */
export class DraftImages {
  private readonly records = createSnapshotStore<ReadonlyMap<string, UploadRecord>>(new Map())
  private readonly images = new Map<string, { attachment: DraftAttachment; stored?: ImageAttachment }>()
  private readonly sending = new Map<string, AbortController>()
  private readonly send: Upload

  constructor(send: Upload = upload) {
    this.send = send
  }

  get uploads(): ExternalStore<ReadonlyMap<string, UploadRecord>> {
    return this.records
  }

  add(file: File): DraftAttachment {
    const attachment = { id: crypto.randomUUID(), kind: 'image', file, previewUrl: URL.createObjectURL(file) } as const
    this.images.set(attachment.id, { attachment })
    void this.start(attachment)
    return attachment
  }

  /** One that the host has already. */
  restore(stored: ImageAttachment): DraftAttachment {
    const { attachmentId, mediaType, name = '' } = stored
    const file = new File([], name, { type: mediaType })
    const previewUrl = `${ATTACHMENTS_PATH}?id=${attachmentId}`
    const attachment = { id: crypto.randomUUID(), kind: 'image', file, previewUrl } as const
    this.images.set(attachment.id, { attachment, stored })
    this.record(attachment.id, { status: 'ready' })
    return attachment
  }

  resolve(ids: readonly string[]): DraftAttachment[] {
    return ids.flatMap((id) => this.images.get(id)?.attachment ?? [])
  }

  /** What the host calls them; nothing for those that are not there. */
  stored(ids: readonly string[]): ImageAttachment[] {
    return ids.flatMap((id) => this.images.get(id)?.stored ?? [])
  }

  /** In bytes. */
  sizes(ids: readonly string[]): number[] {
    return ids.flatMap((id) => {
      const image = this.images.get(id)
      return image ? (image.stored?.bytes ?? image.attachment.file.size) : []
    })
  }

  retry(id: string): void {
    const image = this.images.get(id)
    if (image) void this.start(image.attachment)
  }

  drop(id: string): void {
    const image = this.images.get(id)
    if (!image) return
    this.images.delete(id)
    this.sending.get(id)?.abort()
    URL.revokeObjectURL(image.attachment.previewUrl)
    this.records.set(new Map([...this.records.getSnapshot()].filter(([other]) => other !== id)))
  }

  private async start({ id, file }: DraftAttachment): Promise<void> {
    const way = new AbortController()
    this.sending.set(id, way)
    this.record(id, { status: 'uploading' })
    try {
      const answer = await this.send(file, way.signal)
      const image = this.images.get(id)
      if (image && 'attachmentId' in answer) image.stored = answer
      this.record(id, 'attachmentId' in answer ? { status: 'ready' } : { status: 'failed', reason: answer.message })
    } catch {
      this.record(id, { status: 'failed' })
    } finally {
      this.sending.delete(id)
    }
  }

  private record(id: string, upload: UploadRecord): void {
    if (this.images.has(id)) this.records.set(new Map(this.records.getSnapshot()).set(id, upload))
  }
}

/** Why files are not added: the key of a text and its values. */
export interface Refusal {
  key: 'attachment.refused' | 'attachment.tooLarge' | 'attachment.tooMany'
  values: Record<string, string | number>
}

/** Which of the files a draft with images of these sizes can take. Told by name, kind and size: no file is opened for it. */
export function admitImages(
  files: readonly File[],
  present: readonly number[],
): { admitted: File[]; refusal?: Refusal } {
  const { mediaTypes, maxImageBytes, maxImagesPerMessage, maxMessageImageBytes } = IMAGE_LIMITS
  const admitted: File[] = []
  let refusal: Refusal | undefined
  let bytes = present.reduce((sum, size) => sum + size, 0)
  for (const file of files) {
    if (!mediaTypes.includes(file.type)) refusal ??= { key: 'attachment.refused', values: { name: file.name } }
    else if (file.size > maxImageBytes)
      refusal ??= { key: 'attachment.tooLarge', values: { name: file.name, max: fileSizeText(maxImageBytes) } }
    else if (present.length + admitted.length >= maxImagesPerMessage || bytes + file.size > maxMessageImageBytes)
      refusal ??= {
        key: 'attachment.tooMany',
        values: { max: maxImagesPerMessage, size: fileSizeText(maxMessageImageBytes) },
      }
    else {
      admitted.push(file)
      bytes += file.size
    }
  }
  return { admitted, refusal }
}

async function upload(file: File, signal: AbortSignal): Promise<ImageAttachment | { message: string }> {
  const answer = await fetch(`${ATTACHMENTS_PATH}?name=${encodeURIComponent(file.name)}`, {
    method: 'POST',
    body: file,
    signal,
  })
  return answer.json()
}
