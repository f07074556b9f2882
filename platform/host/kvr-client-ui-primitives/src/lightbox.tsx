import X from 'lucide-react/icons/x'
import type { HTMLAttributes } from 'react'
import { createPortal } from 'react-dom'
import { useModalLayer } from './modal-layer.ts'

interface ImageLightboxProps {
  src: string
  alt: string
  labels: { dialog: string; close: string }
  onClose: () => void
  /** Put on the picture, such as what opens its context menu. */
  triggerProps?: HTMLAttributes<HTMLImageElement>
}

/** One picture over the whole window; a click or Escape closes it. */
export function ImageLightbox(props: ImageLightboxProps) {
  return createPortal(<OpenLightbox {...props} />, document.body)
}

function OpenLightbox({ src, alt, labels, onClose, triggerProps }: ImageLightboxProps) {
  const layer = useModalLayer(onClose)
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape closes too.
    <div
      ref={layer}
      className="kvr-lightbox"
      role="dialog"
      aria-modal="true"
      aria-label={labels.dialog}
      onClick={onClose}
    >
      <img src={src} alt={alt} {...triggerProps} />
      <button type="button" className="kvr-icon-button" aria-label={labels.close} data-modal-autofocus>
        <X size={20} aria-hidden />
      </button>
    </div>
  )
}
