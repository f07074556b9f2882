/*
 * Puts the images of a message into a slot and supplies the gallery that can fill it.
 * `MessageImages` hands its props to the slot, `MessageImagesContent` adds the labels and the
 * context menu, and `ImageGallery` picks one form for all the images and draws them.
 */
import type { ContextMenus, SlotProps } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { FileDragActions } from '@kestrove-ai/kvr-client-ui-primitives'
import {
  type ImageDescriptor,
  type ImageLabels,
  type ImageLoader,
  MessageImage,
  messageImageLabels,
  type Variant,
} from './message-image.tsx'

/** The slot in which the images of a message are drawn. */
export const IMAGES_CONTENT = 'conversation.images.content'

interface ImagesOwner {
  images: readonly ImageDescriptor[]
  loadImage: ImageLoader
  align: 'start' | 'end'
  compact?: boolean
  thumbnail?: boolean
}

export function MessageImages(props: SlotProps<ConversationTexts> & ImagesOwner) {
  const { renderFactorySlot, images, loadImage, align, compact, thumbnail } = props
  // The optional flags are left out when undefined, so the slot's content never receives them as
  // present but empty.
  return renderFactorySlot(IMAGES_CONTENT, {
    images,
    loadImage,
    align,
    ...(compact !== undefined && { compact }),
    ...(thumbnail !== undefined && { thumbnail }),
  })
}

interface ContentProps extends SlotProps<ConversationTexts>, ImagesOwner {
  /**
   * Falls back to labels made with the slot's own `t`.
   */
  labels?: ImageLabels
  fileDrag: FileDragActions
}

export function MessageImagesContent({ t, useContextMenu, compact, thumbnail, labels, ...rest }: ContentProps) {
  const { getTriggerProps } = useContextMenu()
  return (
    <ImageGallery
      images={rest.images}
      loadImage={rest.loadImage}
      align={rest.align}
      compact={compact}
      thumbnail={thumbnail}
      fileDrag={rest.fileDrag}
      labels={labels ?? messageImageLabels(t)}
      triggerProps={getTriggerProps}
    />
  )
}

interface GalleryProps extends ImagesOwner {
  labels: ImageLabels
  fileDrag: FileDragActions
  triggerProps: ContextMenus['getTriggerProps']
}

/**
 * `thumbnail` wins over `compact`, and two or more images are tiles in any case. Only a lone image
 * without either flag is drawn as `single`.
 */
export function ImageGallery({ images, align, compact = false, thumbnail = false, ...rest }: GalleryProps) {
  if (!images.length) return null
  const variant: Variant = thumbnail ? 'thumbnail' : compact || images.length > 1 ? 'tile' : 'single'
  return (
    <div className="kvrMessageImages" data-align={align}>
      {images.map((image, index) => (
        <MessageImage key={identityOf(image, index)} image={image} variant={variant} {...rest} />
      ))}
    </div>
  )
}

/** The same image may be there twice. */
function identityOf(image: ImageDescriptor, index: number): string {
  // Two copies of `a` become `a:0` and `a:1`. As the position is part of the key, an image that
  // moves is mounted anew.
  return `${'attachment' in image ? image.attachment.attachmentId : image.preview.url}:${index}`
}
