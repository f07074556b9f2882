import { ATTACHMENTS_PATH, IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import { fileSizeText } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ImageAttachment } from '@kestrove-ai/kvr-session'
import { fittingImage, LARGEST_PHOTOGRAPH } from './fitting-image.ts'

/** What a message that is not sent will carry: an image for the model to see, or a file for the agent to read. */
export interface DraftAttachment {
  id: string
  kind: 'image' | 'file'
  file: File
  /** Empty for a file. */
  previewUrl: string
}

/** What the host has of it. */
export type StoredAttachment = ImageAttachment | StoredFile

/** The copy of a file in the folder of a conversation, whose agent knows it by the shorter path. */
export interface StoredFile {
  name: string
  bytes: number
  path: string
  sessionId: string
  relativePath: string
}

export interface UploadRecord {
  status: 'uploading' | 'ready' | 'failed'
  /** Bytes that have arrived, and how many there are. */
  loaded?: number
  total?: number
  /** Why the host refused it; without one, trying again may help. */
  reason?: string
}

type Upload = (
  attachment: DraftAttachment,
  sessionId: string,
  signal: AbortSignal,
  onProgress: (progress: Pick<UploadRecord, 'loaded' | 'total'>) => void,
) => Promise<StoredAttachment | { message: string }>

interface Entry {
  attachment: DraftAttachment
  /** The conversation in which it was added. */
  sessionId: string
  stored?: StoredAttachment
}

/** The attachments of all drafts, on their way to the host. They stay while the user looks elsewhere. */
export class DraftAttachments {
  readonly #records = createSnapshotStore<ReadonlyMap<string, UploadRecord>>(new Map())
  readonly #entries = new Map<string, Entry>()
  readonly #sending = new Map<string, AbortController>()
  readonly #send: Upload

  constructor(send: Upload = upload) {
    this.#send = send
  }

  get uploads(): ExternalStore<ReadonlyMap<string, UploadRecord>> {
    return this.#records
  }

  add(file: File, sessionId: string): DraftAttachment {
    const attachment = createAttachment(file, isImage(file) ? URL.createObjectURL(file) : undefined)
    const entry = { attachment, sessionId }
    this.#entries.set(attachment.id, entry)
    void this.#start(entry)
    return attachment
  }

  /** One that the host has already. */
  restore(stored: StoredAttachment, sessionId: string): DraftAttachment {
    const { name = '', bytes } = stored
    // The host has the bytes; only their number is asked for.
    const file = Object.defineProperty(new File([], name), 'size', { value: bytes })
    const preview = 'attachmentId' in stored ? `${ATTACHMENTS_PATH}?id=${stored.attachmentId}` : undefined
    const attachment = createAttachment(file, preview)
    this.#entries.set(attachment.id, { attachment, sessionId, stored })
    this.#record(attachment.id, { status: 'ready' })
    return attachment
  }

  resolve(ids: readonly string[]): DraftAttachment[] {
    return ids.flatMap((id) => this.#entries.get(id)?.attachment ?? [])
  }

  /** What the host calls them; nothing for those that are not there. */
  stored(ids: readonly string[]): StoredAttachment[] {
    return ids.flatMap((id) => this.#entries.get(id)?.stored ?? [])
  }

  retry(id: string): void {
    const entry = this.#entries.get(id)
    if (entry) void this.#start(entry)
  }

  drop(id: string): void {
    const entry = this.#entries.get(id)
    if (!entry) return
    this.#entries.delete(id)
    this.#sending.get(id)?.abort()
    URL.revokeObjectURL(entry.attachment.previewUrl)
    this.#records.set(new Map([...this.#records.getSnapshot()].filter(([other]) => other !== id)))
  }

  async #start(entry: Entry): Promise<void> {
    const { attachment, sessionId } = entry
    const { id } = attachment
    const way = new AbortController()
    this.#sending.set(id, way)
    this.#record(id, { status: 'uploading' })
    try {
      const answer = await this.#send(attachment, sessionId, way.signal, (progress) =>
        this.#record(id, { status: 'uploading', ...progress }),
      )
      if ('message' in answer) return this.#record(id, { status: 'failed', reason: answer.message })
      entry.stored = answer
      this.#record(id, { status: 'ready' })
    } catch {
      this.#record(id, { status: 'failed' })
    } finally {
      this.#sending.delete(id)
    }
  }

  #record(id: string, upload: UploadRecord): void {
    if (this.#entries.has(id)) this.#records.set(new Map(this.#records.getSnapshot()).set(id, upload))
  }
}

function createAttachment(file: File, preview: string | undefined): DraftAttachment {
  return { id: crypto.randomUUID(), kind: preview ? 'image' : 'file', file, previewUrl: preview ?? '' }
}

/** Why files are not added: the key of a text and its values. */
export interface Refusal {
  key: 'attachment.empty' | 'attachment.tooLarge' | 'attachment.tooMany' | 'attachment.tooManyFiles'
  values: Record<string, string | number>
}

const MAX_FILES = 100

/**
 * Which of the files a draft can take that has these attachments already. Told by kind and size: no file is opened
 * for it.
 */
export function admitFiles(
  files: readonly File[],
  present: readonly DraftAttachment[],
): { admitted: File[]; refusal?: Refusal } {
  const { maxImagesPerMessage } = IMAGE_LIMITS
  let images = present.filter(({ kind }) => kind === 'image').length
  let others = present.length - images
  let refusal: Refusal | undefined
  const refuse = (key: Refusal['key'], values: Refusal['values']) => {
    refusal ??= { key, values }
    return false
  }
  const admitted = files.filter((file) => {
    if (!isImage(file)) {
      others += 1
      return others <= MAX_FILES || refuse('attachment.tooManyFiles', { max: MAX_FILES })
    }
    // Asked first: the browser looks at the disk for each size.
    if (images >= maxImagesPerMessage) return refuse('attachment.tooMany', { max: maxImagesPerMessage })
    if (file.size > LARGEST_PHOTOGRAPH)
      return refuse('attachment.tooLarge', { name: file.name, max: fileSizeText(LARGEST_PHOTOGRAPH) })
    if (!file.size) return refuse('attachment.empty', { name: file.name })
    images += 1
    return true
  })
  return { admitted, refusal }
}

/** One that a model can see. Every other file is for the agent to read. */
function isImage({ type }: File): boolean {
  return IMAGE_LIMITS.mediaTypes.includes(type)
}

const upload: Upload = async ({ id, kind, file }, sessionId, signal, onProgress) => {
  const { name, size: bytes } = file
  if (kind === 'image') {
    // The host says what is wrong with one that can't be drawn.
    const image = await fittingImage(file).catch(() => file)
    return post(`${ATTACHMENTS_PATH}?name=${encodeURIComponent(name)}`, image, signal, onProgress)
  }
  // People read it too, in the message that was sent; there are names that no text can hold.
  const relativePath = `.velquarin/attachments/${id.slice(0, 8)}/${name.replace(/[<>:"/\\|?*\p{Cc}]|[. ]$/gu, '_')}`
  const address = `/sidebar/upload?${new URLSearchParams({ sessionId, relativePath })}`
  const answer = await post(address, file, signal, onProgress)
  return answer.ok ? { name, bytes, path: answer.value.path, sessionId, relativePath } : answer.error
}

/** Unlike `fetch` this tells how much has arrived. */
function post(address: string, file: Blob, signal: AbortSignal, onProgress: Parameters<Upload>[3]): Promise<any> {
  const { promise, resolve, reject } = Promise.withResolvers()
  const request = new XMLHttpRequest()
  request.open('POST', address)
  request.responseType = 'json'
  request.upload.onprogress = ({ loaded, total }) => onProgress({ loaded, total })
  request.onloadend = () =>
    request.response ? resolve(request.response) : reject(new Error('The host has not answered.'))
  signal.throwIfAborted()
  signal.addEventListener('abort', () => request.abort())
  request.send(file)
  return promise
}
