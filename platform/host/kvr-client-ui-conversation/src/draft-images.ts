import { ATTACHMENTS_PATH, IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'

/** An image of a message that is not sent. */
interface DraftAttachment {
  id: string
  kind: 'image'
  file: File
  previewUrl: string
}

interface UploadRecord {
  status: 'uploading' | 'ready' | 'failed'
  /** Why the host refused the image; without one, trying again may help. */
  reason?: string
}

interface DraftImagesState {
  attachments: readonly DraftAttachment[]
  uploads: ReadonlyMap<string, UploadRecord>
}

interface DraftImages extends ExternalStore<DraftImagesState> {
  /** Answers whether all files were images that a message may have. */
  add(files: readonly File[]): boolean
  remove(id: string): void
  retry(id: string): void
  /** What the host calls them; nothing while one of them is not there. */
  sendable(): string[] | undefined
  clear(): void
}

const ACCEPTED: readonly string[] = IMAGE_LIMITS.mediaTypes

const drafts = new Map<string, DraftImages>()

/** The images of one conversation's draft. They stay while the user looks elsewhere. */
export function draftImages(sessionId: string): DraftImages {
  let images = drafts.get(sessionId)
  if (!images) {
    images = createDraftImages()
    drafts.set(sessionId, images)
  }
  return images
}

export function createDraftImages(send = upload): DraftImages {
  const store = createSnapshotStore<DraftImagesState>({ attachments: [], uploads: new Map() })
  const stored = new Map<string, string>()

  const record = (id: string, upload: UploadRecord) => {
    const { attachments, uploads } = store.getSnapshot()
    if (attachments.some((other) => other.id === id))
      store.set({ attachments, uploads: new Map(uploads).set(id, upload) })
  }
  const start = async (id: string, file: File) => {
    record(id, { status: 'uploading' })
    try {
      const answer = await send(file)
      if ('attachmentId' in answer) stored.set(id, answer.attachmentId)
      record(id, 'attachmentId' in answer ? { status: 'ready' } : { status: 'failed', reason: answer.message })
    } catch {
      record(id, { status: 'failed' })
    }
  }
  const keep = (kept: (attachment: DraftAttachment) => boolean) => {
    const { attachments, uploads } = store.getSnapshot()
    for (const attachment of attachments) if (!kept(attachment)) URL.revokeObjectURL(attachment.previewUrl)
    const rest = attachments.filter(kept)
    store.set({
      attachments: rest,
      uploads: new Map([...uploads].filter(([id]) => rest.some((other) => other.id === id))),
    })
  }

  return {
    getSnapshot: store.getSnapshot,
    subscribe: store.subscribe,
    add(files) {
      const { attachments, uploads } = store.getSnapshot()
      const room = IMAGE_LIMITS.maxImagesPerMessage - attachments.length
      const images = files.filter((file) => ACCEPTED.includes(file.type)).slice(0, room)
      const added = images.map(
        (file): DraftAttachment => ({
          id: crypto.randomUUID(),
          kind: 'image',
          file,
          previewUrl: URL.createObjectURL(file),
        }),
      )
      store.set({ attachments: [...attachments, ...added], uploads })
      for (const { id, file } of added) void start(id, file)
      return images.length === files.length
    },
    remove: (id) => keep((attachment) => attachment.id !== id),
    retry(id) {
      const attachment = store.getSnapshot().attachments.find((other) => other.id === id)
      if (attachment) void start(id, attachment.file)
    },
    sendable() {
      const ids = store.getSnapshot().attachments.map(({ id }) => stored.get(id))
      return ids.every((id) => id !== undefined) ? (ids as string[]) : undefined
    },
    clear: () => keep(() => false),
  }
}

async function upload(file: File): Promise<{ attachmentId: string } | { message: string }> {
  const answer = await fetch(`${ATTACHMENTS_PATH}?name=${encodeURIComponent(file.name)}`, {
    method: 'POST',
    body: file,
  })
  return answer.json()
}
