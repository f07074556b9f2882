import type { Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'

/** Something that a message under way carries. */
export interface DraftAttachment {
  id: string
  /** "file" is a document; everything else is an image. */
  kind: string
  file: File
  previewUrl?: string
}

export interface UploadRecord {
  /** "uploading" or "ready"; everything else means that it has failed. */
  status: string
  loaded?: number
  total?: number
  /** The host does not take this file. */
  reason?: string
}

/** How much of the file has arrived, from 0 to 1; nothing while that is unknown. */
export function progressOf({ loaded = 0, total }: UploadRecord): number | undefined {
  return total ? Math.min(1, Math.max(0, loaded / total)) : undefined
}

export function lightboxLabels(t: Translate<ConversationTexts>): { dialog: string; close: string } {
  return { dialog: t('image.preview'), close: t('image.closePreview') }
}
