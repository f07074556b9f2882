/*
 * Shows the attachments of a message that is being written and makes the whole window a place to
 * drop files. The attachments and their uploads belong to the caller: clicks and drops only go out
 * through its callbacks, and the result comes back as new props. The component itself keeps just
 * the id of the previewed image and whether files are being dragged. `useFileDrop` decides which
 * drags count, and `Thumbnail` turns the state of an upload into a picture, a hint and an action.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { ImageLightbox, Spinner, Tooltip, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import RotateCw from 'lucide-react/icons/rotate-cw'
import X from 'lucide-react/icons/x'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'

interface Attachment {
  id: string
  file: File
  /**
   * Only shown here, neither created nor revoked, so it has to stay valid as long as the
   * attachment is in the list.
   */
  previewUrl: string
}

interface Upload {
  /**
   * 'uploading' and 'failed' are told apart here; with another status the plain image is shown.
   */
  status: string
  /**
   * Given with a failure that a click cannot retry.
   */
  reason?: string
}

interface Owner {
  attachments: readonly Attachment[]
  uploads: ReadonlyMap<string, Upload>
  canAcceptDrop: boolean
  onAddFiles: (files: readonly File[]) => void
  onRemoveAttachment: (id: string) => void
  onRetryFile: (id: string) => void
  uploadFailureText: (reason: string) => string
  /** Told while files are dragged over the page. */
  dropLimits?: Record<string, string | number>
}

interface Injected {
  /** The file of a drag that began on the page. */
  readFileDrag: (data: DataTransfer) => File | undefined
}

/**
 * Marks a drag that began on the page. During 'dragover' a browser shows the types of the data but
 * not its contents, so the type has to be enough to decide.
 */
const DRAGGED_WITHIN = 'application/x-kvr-file'

/** The images of a message under way, and the whole page as the place to drop more. */
export function ComposerAttachments(props: SlotProps & Owner & Injected) {
  const { t, attachments, canAcceptDrop, onAddFiles, readFileDrag, dropLimits } = props
  // The id and not the attachment, so that the preview closes by itself when its attachment is
  // removed.
  const [previewed, setPreviewed] = useState('')
  const dragging = useFileDrop(canAcceptDrop, onAddFiles, readFileDrag)
  const preview = attachments.find(({ id }) => id === previewed)
  return (
    <>
      {attachments.length > 0 && (
        <ul className="kvr-attachments" aria-label={t('attachment.pending')}>
          {attachments.map((attachment) => (
            <Thumbnail
              key={attachment.id}
              attachment={attachment}
              open={() => setPreviewed(attachment.id)}
              {...props}
            />
          ))}
        </ul>
      )}
      {preview && (
        <ImageLightbox
          src={preview.previewUrl}
          alt={preview.file.name}
          labels={{ dialog: t('image.preview'), close: t('image.closePreview') }}
          onClose={() => setPreviewed('')}
        />
      )}
      {dragging &&
        createPortal(
          <div className="kvr-drop" role="status">
            <strong>{t(canAcceptDrop ? 'attachment.dropTitle' : 'attachment.dropBlocked')}</strong>
            {canAcceptDrop && dropLimits && <span>{t('attachment.dropDesc', dropLimits)}</span>}
          </div>,
          document.body,
        )}
    </>
  )
}

function Thumbnail(props: SlotProps & Owner & { attachment: Attachment; open: () => void }) {
  const { t, attachment, uploads, open, onRemoveAttachment, onRetryFile, uploadFailureText } = props
  const { id, file, previewUrl } = attachment
  // An attachment without an entry in `uploads` counts as uploading.
  const { status = 'uploading', reason } = uploads.get(id) ?? {}
  const failed = status === 'failed'
  // Hint, icon and click go together. A failure with a reason explains itself and ignores the
  // click, one without a reason offers to retry, and anything else opens the image.
  const hint = failed
    ? reason
      ? uploadFailureText(reason)
      : t('file.retry', { name: file.name })
    : t('image.openOriginal')
  // `undefined` leaves the attribute out, whereas React would write `false` as
  // data-failed="false", which a style for [data-failed] still matches.
  return (
    <li data-failed={failed || undefined}>
      <Tooltip label={hint} side="top">
        <button
          type="button"
          aria-label={`${file.name}: ${hint}`}
          aria-busy={status === 'uploading'}
          onClick={() => (failed ? reason || onRetryFile(id) : open())}
        >
          {!reason && <img src={previewUrl} alt="" />}
          {status === 'uploading' && <Spinner size={18} />}
          {failed && (reason ? <WarningIcon size={18} /> : <RotateCw size={18} aria-hidden />)}
        </button>
      </Tooltip>
      <button
        type="button"
        className="kvr-attachments-remove"
        aria-label={t('image.remove', { name: file.name })}
        onClick={() => onRemoveAttachment(id)}
      >
        <X size={12} aria-hidden />
      </button>
    </li>
  )
}

/**
 * Whether files are being dragged over the page. Dropped anywhere they are added, and never open in its
 * place. What is dragged within the page is added only where it is meant to be.
 */
function useFileDrop(
  accepts: boolean,
  add: (files: readonly File[]) => void,
  readFileDrag: Injected['readFileDrag'],
): boolean {
  const [dragging, setDragging] = useState(false)
  // An effect event sees the latest `accepts` and `add`, although the listeners are added only
  // once.
  const onDrag = useEffectEvent((event: DragEvent) => {
    const { dataTransfer: data, target, type } = event
    const isWithin = data?.types.includes(DRAGGED_WITHIN)
    // A drag that another handler has already taken is left to it, and so is one without files,
    // such as selected text.
    if (event.defaultPrevented || !(isWithin || data?.types.includes('Files'))) return
    if (isWithin && !(target instanceof Element && target.closest('[data-composer-card]'))) return
    // Without this on 'dragover' the browser allows no drop, and without it on 'drop' it may open
    // the file. It therefore comes before `accepts` is looked at.
    event.preventDefault()
    data!.dropEffect = accepts ? 'copy' : 'none'
    // A 'drop' sets this to false, which takes the notice away whether or not the files are
    // accepted.
    setDragging(!isWithin && type === 'dragover')
    const file = isWithin && readFileDrag(data!)
    // A file from the page goes alone; otherwise the whole `FileList` is copied into an array, so
    // several files dropped together arrive in one call.
    if (type === 'drop' && accepts) add(file ? [file] : [...data!.files])
  })
  const onLeave = useEffectEvent((event: DragEvent) => {
    // Moving between elements of the page also fires 'dragleave', but then `relatedTarget` names
    // the element entered. It is null when the drag leaves the window.
    if (!event.relatedTarget) setDragging(false)
  })
  useEffect(() => {
    // On the window, so that whoever takes the file for itself has answered before.
    window.addEventListener('dragover', onDrag)
    window.addEventListener('drop', onDrag)
    window.addEventListener('dragleave', onLeave)
    return () => {
      window.removeEventListener('dragover', onDrag)
      window.removeEventListener('drop', onDrag)
      window.removeEventListener('dragleave', onLeave)
    }
  }, [])
  return dragging
}
