import { ATTACHMENTS_PATH } from '@kestrove-ai/kvr-api-remotes'
import { DraggableImage, ImageLightbox } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ContentPart, ImageAttachment } from '@kestrove-ai/kvr-session'
import { useState } from 'react'
import { fileDrag } from '../composer/file-drag.ts'
import { useTexts } from '../use-texts.ts'

interface ImagesProps {
  content: readonly ContentPart[]
  /** The room that one of them may take. */
  width?: number
  height?: number
}

/** The images of a message or a result. A click opens one large. */
export function Images({ content, width = 320, height = 240 }: ImagesProps) {
  const images = content.flatMap((part) => (part.type === 'image' ? part.attachment : []))
  if (!images.length) return null
  return (
    <div className="kvr-images">
      {images.map((image, index) => (
        <Thumbnail key={index} image={image} size={fit(image, width, height)} />
      ))}
    </div>
  )
}

function Thumbnail({ image, size }: { image: ImageAttachment; size: { width: number; height: number } }) {
  const t = useTexts()
  const [open, setOpen] = useState(false)
  const source = `${ATTACHMENTS_PATH}?id=${image.attachmentId}`
  const name = image.name || t('image.label')
  return (
    <>
      <button type="button" aria-label={t('image.openOriginalLabel', { label: name })} onClick={() => setOpen(true)}>
        <DraggableImage
          actions={fileDrag.actions}
          src={source}
          alt={name}
          fileName={image.name || 'image'}
          {...size}
          loading="lazy"
        />
      </button>
      {open && (
        <ImageLightbox
          src={source}
          alt={name}
          labels={{ dialog: t('image.preview'), close: t('image.closePreview') }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

/** Never larger than the image is. Known before it loads, so that nothing moves. */
function fit({ width, height }: ImageAttachment, mostWidth: number, mostHeight: number) {
  const scale = Math.min(1, mostWidth / width, mostHeight / height)
  return { width: Math.ceil(width * scale), height: Math.ceil(height * scale) }
}
