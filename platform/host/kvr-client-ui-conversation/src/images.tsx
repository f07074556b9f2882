/*
 * Shows the image parts of a content list as small buttons, and nothing at all if there are none.
 * Each button has its own open state and hands the lightbox the same address and name that its
 * thumbnail uses.
 */
import { ATTACHMENTS_PATH } from '@kestrove-ai/kvr-api-remotes'
import { ImageLightbox } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ContentPart, ImageAttachment } from '@kestrove-ai/kvr-session'
import { useState } from 'react'
import { useTexts } from './texts.tsx'

/** The images of a message or a result. A click opens one large. */
export function Images({ content }: { content: readonly ContentPart[] }) {
  const images = content.flatMap((part) => (part.type === 'image' ? part.attachment : []))
  if (!images.length) return null
  return (
    <div className="kvr-images">
      {images.map((image, index) => (
        <Thumbnail key={index} image={image} />
      ))}
    </div>
  )
}

function Thumbnail({ image }: { image: ImageAttachment }) {
  const t = useTexts()
  const [open, setOpen] = useState(false)
  const source = `${ATTACHMENTS_PATH}?id=${image.attachmentId}`
  // An empty name falls back to the general label too, so the button and the image keep a text to
  // be read out.
  const name = image.name || t('image.label')
  return (
    <>
      <button type="button" aria-label={t('image.openOriginalLabel', { label: name })} onClick={() => setOpen(true)}>
        <img src={source} alt={name} {...fit(image)} loading="lazy" />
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

/** Within 320 by 240, never larger than the image is. Known before it loads, so that nothing moves. */
function fit({ width, height }: ImageAttachment): { width: number; height: number } {
  // 1600 by 900 gives min(1, 0.2, 0.27) = 0.2, so 320 by 180. A strip of 4000 by 10 would be 0.8
  // high; rounding up leaves it one pixel.
  const scale = Math.min(1, 320 / width, 240 / height)
  return { width: Math.ceil(width * scale), height: Math.ceil(height * scale) }
}
