/*
 * Shows the files and images of a draft in one row, with an upload state for each, and lets the
 * user drop more anywhere on the page. The attachments and upload records come from the owner, and
 * each change goes back through its callbacks. The only state kept here is which image is open,
 * along with the drag state from the drop hook.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { ImageLightbox } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import { AttachmentRail, attachmentRailLabels } from './attachment-rail.tsx'
import { type DraftAttachment, lightboxLabels, progressOf, type UploadRecord } from './attachments.ts'
import { useDocumentDrop } from './document-drop.ts'
import { DropOverlay, dropOverlayLabels } from './drop-overlay.tsx'
import { FileCard, fileCardLabels } from './file-card.tsx'
import { ImageThumbnail } from './image-thumbnail.tsx'

/** What the composer gives to the component that shows its attachments. */
interface ComposerAttachmentsOwner {
  attachments: readonly DraftAttachment[]
  /**
   * Keyed by attachment id. Without a record a document counts as uploading and an image as ready.
   */
  uploads: ReadonlyMap<string, UploadRecord>
  /**
   * When false, drags still bring up the overlay, in its refusing form, and a drop adds nothing.
   */
  canAcceptDrop: boolean
  /** `directories` are those of the files that are folders. */
  onAddFiles: (files: readonly File[], directories: ReadonlySet<File>) => void
  onRemoveAttachment: (id: string) => void
  onRetryFile: (id: string) => void
  uploadFailureText: (reason: string) => string
  /** Told while files are dragged over the page. */
  dropLimits?: Record<string, string | number>
}

export interface ComposerAttachmentsProps extends SlotProps<ConversationTexts>, ComposerAttachmentsOwner {
  /** The file of a drag that began on the page. */
  readFileDrag: (data: DataTransfer) => File | undefined
}

/** What a message under way carries, and the whole page as the place to drop more. */
export function ComposerAttachments(props: ComposerAttachmentsProps) {
  const { t, attachments, canAcceptDrop, dropLimits } = props
  // Holds the id, not the attachment: once the owner removes it, the lookup below finds nothing
  // and the lightbox goes.
  const [previewed, setPreviewed] = useState<string>()
  // Runs with an empty list too, so that the first file can be dropped.
  const isDragging = useDocumentDrop(props)
  const preview = attachments.find(({ id }) => id === previewed)
  return (
    <>
      {isDragging && <DropOverlay disabled={!canAcceptDrop} labels={dropOverlayLabels(t, canAcceptDrop, dropLimits)} />}
      {attachments.length > 0 && (
        <AttachmentRail
          items={attachments}
          labels={attachmentRailLabels(t)}
          draw={(attachment) => (
            <Attachment {...props} attachment={attachment} open={() => setPreviewed(attachment.id)} />
          )}
        />
      )}
      {preview?.previewUrl && (
        <ImageLightbox
          src={preview.previewUrl}
          alt={preview.file.name || t('image.original')}
          labels={lightboxLabels(t)}
          onClose={() => setPreviewed(undefined)}
        />
      )}
    </>
  )
}

/**
 * Picks the card or the thumbnail by `kind` and binds the callbacks to this one attachment.
 */
function Attachment(props: ComposerAttachmentsProps & { attachment: DraftAttachment; open: () => void }) {
  const { t, attachment, uploads, onRemoveAttachment, onRetryFile, uploadFailureText, open } = props
  const { id, kind, file, previewUrl = '' } = attachment
  const upload = uploads.get(id)
  // What both forms share. `progress` stays undefined without a record or a known total, and
  // `refusal` is set only where the host gave a reason.
  const given = {
    progress: upload && progressOf(upload),
    refusal: upload?.reason && uploadFailureText(upload.reason),
    onRemove: () => onRemoveAttachment(id),
    onRetry: () => onRetryFile(id),
  }
  if (kind === 'file')
    return (
      <FileCard
        {...given}
        name={file.name || t('file.label')}
        bytes={file.size}
        state={stateOf(upload?.status ?? 'uploading')}
        labels={fileCardLabels(t, file.name)}
      />
    )
  return (
    <ImageThumbnail
      {...given}
      t={t}
      src={previewUrl}
      name={file.name || t('image.pending')}
      state={stateOf(upload?.status ?? 'ready')}
      open={open}
    />
  )
}

/**
 * Any other status, such as `failed`, becomes `error`, so an unfamiliar one is shown as a failure
 * instead of passing for ready.
 */
function stateOf(status: string): 'uploading' | 'ready' | 'error' {
  return status === 'uploading' || status === 'ready' ? status : 'error'
}
