import type { ReactNode } from 'react'
import { useId, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { CHINESE_RULES } from './field-rules.ts'
import { useWorkspaceModal } from './modal-stack.ts'
import { StatusIcon } from './status-icon.tsx'

interface Props {
  title: string
  description: string
  children: ReactNode
  footer: ReactNode
  busy: boolean
  onClose(): void
  onSubmit(): void
  /** With each new value the keyboard begins anew. */
  focusKey: string
  /** What gets the focus when whatever opened the dialog has gone. */
  restoreFocus(): Element | null
}

/** Asks for something that protects the account. Nothing closes it while it works. */
export function AccountSecurityDialog(props: Props) {
  const { title, description, children, footer, busy, onClose, onSubmit, focusKey, restoreFocus } = props
  const id = useId()
  const dialog = useRef<HTMLDivElement>(null)
  useWorkspaceModal({ open: true, rootRef: dialog, onClose, busy, focusKey, restoreFocusFallback: restoreFocus })
  useKeptFocus(dialog, busy)
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape and two buttons do the same.
    <div
      className="kvrVlqSecurityOverlay"
      lang="zh-CN"
      onMouseDown={({ target, currentTarget }) => target === currentTarget && !busy && onClose()}
    >
      <div
        ref={dialog}
        className="kvrVlqSecurityDialog"
        role="dialog"
        aria-modal
        aria-labelledby={`${id}title`}
        aria-describedby={`${id}description`}
        aria-busy={busy}
        tabIndex={-1}
      >
        <header>
          <h2 id={`${id}title`}>{title}</h2>
          <p id={`${id}description`}>{description}</p>
          <button type="button" aria-label="关闭" disabled={busy} onClick={onClose}>
            <StatusIcon name="close" size={16} />
          </button>
        </header>
        <form
          {...CHINESE_RULES}
          onSubmit={(event) => {
            event.preventDefault()
            onSubmit()
          }}
        >
          <div className="kvrVlqSecurityDialog__body">{children}</div>
          <footer>{footer}</footer>
        </form>
      </div>
    </div>,
    document.body,
  )
}

/** All controls are disabled during a request, so the one with the focus loses it, and gets it back afterwards. */
function useKeptFocus(dialog: React.RefObject<HTMLDivElement | null>, busy: boolean): void {
  const focused = useRef<Element | null>(null)
  useLayoutEffect(() => {
    const before = focused.current
    focused.current = busy ? document.activeElement : null
    if (busy) dialog.current?.focus()
    else if (before && document.activeElement === dialog.current) {
      const isUsable = before.isConnected && !before.matches(':disabled')
      const next = isUsable ? before : dialog.current?.querySelector('[data-modal-initial-focus]:enabled')
      if (next instanceof HTMLElement) next.focus()
    }
  }, [busy, dialog])
}
