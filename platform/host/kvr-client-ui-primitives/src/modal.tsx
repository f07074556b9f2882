import X from 'lucide-react/icons/x'
import type { ReactNode } from 'react'
import { useId } from 'react'
import { createPortal } from 'react-dom'
import { useModalLayer } from './modal-layer.ts'

interface ModalProps {
  open: boolean
  /** By which shortcuts, and whoever watches the window, tell it from others. */
  name?: string
  title: ReactNode
  description?: ReactNode
  closeLabel: string
  /** Escape, the close control or a click beside the dialog. */
  onClose: () => void
  footer?: ReactNode
  children?: ReactNode
}

/** A dialog that takes the page over. The element marked `data-modal-autofocus` gets the focus first. */
export function Modal(props: ModalProps) {
  return props.open ? createPortal(<OpenModal {...props} />, document.body) : null
}

function OpenModal({ name, title, description, closeLabel, onClose, footer, children }: ModalProps) {
  const layer = useModalLayer(onClose)
  const id = useId()
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a click beside the dialog closes it; Escape does the same.
    <div
      ref={layer}
      className="kvr-modal-layer"
      data-modal-backdrop
      onMouseDown={(event) => {
        const { target, currentTarget: backdrop, clientX } = event
        // In a small window the backdrop has a scroll bar.
        if (target !== backdrop || clientX >= backdrop.clientWidth) return
        // The focus stays in the dialog, or where it goes back to.
        event.preventDefault()
        // Whoever opened it with a double click wants it open.
        if (event.detail < 2) onClose()
      }}
    >
      <div
        className="kvr-modal"
        role="dialog"
        aria-modal="true"
        data-shortcut-modal={name}
        aria-labelledby={`${id}title`}
        aria-describedby={description ? `${id}description` : undefined}
        tabIndex={-1}
      >
        <header>
          <h2 id={`${id}title`}>{title}</h2>
          <button type="button" className="kvr-icon-button" aria-label={closeLabel} onClick={onClose}>
            <X size={16} aria-hidden />
          </button>
        </header>
        {description && <p id={`${id}description`}>{description}</p>}
        {children}
        {footer && <footer>{footer}</footer>}
      </div>
    </div>
  )
}
