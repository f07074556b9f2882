/*
 * Shows one image of a message as a button that opens it large. An image is either a preview,
 * which brings its address along, or a stored attachment, whose address a loader supplies;
 * `useImageUrl` hides that difference and returns address, failure and retry. From these
 * `MessageImage` draws a retry button, a sign of waiting, or the picture with its lightbox. For a
 * single image `singleFit` works out the box from the recorded dimensions, so it keeps its size
 * when the picture arrives.
 */
import type { ContextMenus, Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { DraggableImage, type FileDragActions, ImageLightbox, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import RotateCw from 'lucide-react/icons/rotate-cw'
import { useEffect, useState } from 'react'

export type ImageDescriptor =
  | { attachment: StoredImage; label?: string }
  | { preview: { url: string; name?: string; width?: number; height?: number } }

interface StoredImage {
  attachmentId: string
  name?: string
  mediaType: string
  width: number
  height: number
}

export interface ImageLoader {
  /** Answers an address that a page can show. */
  (attachment: StoredImage): Promise<string>
  /** An address that is at hand already. */
  peek?: (attachment: StoredImage) => string | undefined
}

/** How large an image is shown: alone, beside others, or as a mere sign of itself. */
export type Variant = 'single' | 'tile' | 'thumbnail'

export type ImageLabels = ReturnType<typeof messageImageLabels>

export function messageImageLabels(t: Translate<ConversationTexts>) {
  return {
    label: t('image.label'),
    openOriginal: t('image.openOriginal'),
    openOriginalLabel: (label: string) => t('image.openOriginalLabel', { label }),
    loading: t('image.loading'),
    loadFailed: t('image.loadFailed'),
    preview: t('image.preview'),
    closePreview: t('image.closePreview'),
  }
}

interface MessageImageProps {
  image: ImageDescriptor
  loadImage: ImageLoader
  variant: Variant
  labels: ImageLabels
  fileDrag: FileDragActions
  triggerProps: ContextMenus['getTriggerProps']
}

export function MessageImage({ image, loadImage, variant, labels, fileDrag, triggerProps }: MessageImageProps) {
  const { url, failed, retry } = useImageUrl(image, loadImage)
  const [isOpen, setOpen] = useState(false)
  const attachment = 'attachment' in image ? image.attachment : undefined
  // An empty name becomes undefined here. Without that, `name ?? 'image'` below would keep the
  // empty string as the file name.
  const name = ('preview' in image ? image.preview.name : attachment?.name) || undefined
  const label = ('attachment' in image && image.label) || name || labels.label
  const isSmall = variant === 'thumbnail'

  if (failed)
    return (
      <button
        type="button"
        className="kvrMessageImage_failure"
        data-variant={variant}
        {...(isSmall && { title: labels.loadFailed, 'aria-label': labels.loadFailed })}
        onClick={retry}
      >
        {isSmall ? <RotateCw size={16} aria-hidden /> : labels.loadFailed}
      </button>
    )

  const fit = variant === 'single' ? singleFit(dimensionsOf(image)) : undefined
  const mediaType = attachment && { mediaType: attachment.mediaType }
  // The context menu gets no image until there is an address. The same trigger props serve the
  // lightbox, so both offer the menu for the same value.
  const trigger = triggerProps(url ? { kind: 'image', value: { url, name: label, ...mediaType } } : undefined)
  const isWaiting = !url && isSmall
  return (
    <>
      <button
        {...trigger}
        type="button"
        className="kvrMessageImage"
        data-variant={variant}
        style={fit && { width: fit.width, height: fit.height }}
        title={isWaiting ? labels.loading : labels.openOriginal}
        aria-label={isWaiting ? labels.loading : labels.openOriginalLabel(label)}
        aria-busy={isWaiting || undefined}
        onClick={() => url && setOpen(true)}
      >
        {url ? (
          <DraggableImage
            actions={fileDrag}
            src={url}
            alt={label}
            fileName={name ?? 'image'}
            style={fit && { objectPosition: fit.objectPosition }}
          />
        ) : isSmall ? (
          <Spinner size={16} />
        ) : (
          labels.loading
        )}
      </button>
      {isOpen && url && (
        <ImageLightbox
          src={url}
          alt={label}
          labels={{ dialog: labels.preview, close: labels.closePreview }}
          triggerProps={trigger}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

function useImageUrl(image: ImageDescriptor, load: ImageLoader) {
  const attachment = 'attachment' in image ? image.attachment : undefined
  const id = attachment?.attachmentId
  const [attempt, setAttempt] = useState(0)
  // Peeking in the initial state lets an address that is at hand appear in the very first drawing,
  // with no sign of waiting before it.
  const [found, setFound] = useState<{ url?: string; failed?: boolean }>(() => ({
    url: attachment && load.peek?.(attachment),
  }))
  // biome-ignore lint/correctness/useExhaustiveDependencies: the record is made anew with each drawing; another attempt asks again.
  useEffect(() => {
    if (!attachment) return
    let isShown = true
    // An answer that comes after the image, the loader or the attempt has changed, or after the
    // component is gone, is dropped. Otherwise a slow earlier load could replace a newer image.
    const settle = (answer: typeof found) => isShown && setFound(answer)
    // Forgets the failure or the address of the run before, so after a retry the failure button
    // gives way to the waiting state while the load is under way.
    setFound({ url: load.peek?.(attachment) })
    load(attachment).then(
      (url) => settle({ url }),
      () => settle({ failed: true }),
    )
    return () => {
      isShown = false
    }
  }, [id, load, attempt])
  const url = 'preview' in image ? image.preview.url : found.url
  return { url, failed: attachment && found.failed, retry: () => setAttempt((count) => count + 1) }
}

interface Dimensions {
  width: number
  height: number
}

export function dimensionsOf(image: ImageDescriptor): Dimensions | undefined {
  // A missing or zero side makes the dimensions unknown, which also spares `singleFit` a division
  // by zero; it then falls back to a square of 240.
  const { width, height } = 'attachment' in image ? image.attachment : image.preview
  return width && height ? { width, height } : undefined
}

const LARGEST = 240
/** Images that are longer than this are cut: the top or the left end stays. */
const LONGEST = 4

export function singleFit(dimensions: Dimensions | undefined) {
  if (!dimensions) return { width: LARGEST, height: LARGEST, objectPosition: 'center' }
  const natural = dimensions.width / dimensions.height
  // The shape is held between 1:4 and 4:1. An image of 2000 by 100 has a natural ratio of 20, is
  // treated as 4 and gets a box of 240 by 60, aligned to its left end.
  const ratio = Math.min(LONGEST, Math.max(1 / LONGEST, natural))
  const [width, height] = ratio >= 1 ? [LARGEST, LARGEST / ratio] : [LARGEST * ratio, LARGEST]
  // Small images are not enlarged: 60 by 30 first gives a box of 240 by 120, then the scale of
  // 0.25 brings it back to 60 by 30. An image of 1200 by 800 keeps the scale 1 and gets 240 by
  // 160.
  const scale = Math.min(1, dimensions.width / width, dimensions.height / height)
  return {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
    objectPosition: natural < 1 / LONGEST ? 'center top' : natural > LONGEST ? 'left center' : 'center',
  }
}
