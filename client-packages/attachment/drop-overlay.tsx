/*
 * Covers the page with a notice during a drag, saying whether the files would be taken. The labels
 * are built separately from the drawing, and both depend on whether drops are accepted.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { createPortal } from 'react-dom'

interface DropOverlayProps {
  disabled: boolean
  labels: { title: string; desc?: string }
}

/**
 * A refusal has a title only. Without `limits` there is no description, and the overlay leaves out
 * its line.
 */
export function dropOverlayLabels(
  t: Translate<ConversationTexts>,
  canAcceptDrop: boolean,
  limits?: Record<string, string | number>,
) {
  if (!canAcceptDrop) return { title: t('attachment.dropBlocked') }
  return { title: t('attachment.dropTitle'), desc: limits && t('attachment.dropDesc', limits) }
}

/** Over the whole window while files are dragged across it. */
export function DropOverlay({ disabled, labels: { title, desc } }: DropOverlayProps) {
  // Rendered into the body, so the notice is no DOM descendant of the composer and its layout.
  return createPortal(
    <div className="kvrDropOverlay" role="status">
      <Illustration disabled={disabled} />
      <strong>{title}</strong>
      {desc && <span>{desc}</span>}
    </div>,
    document.body,
  )
}

/** Two sheets, and what would happen to a third one. */
function Illustration({ disabled }: { disabled: boolean }) {
  // The refusing stroke runs from 48.5, 30 to 66.5, 48, so its middle is the circle's centre; the
  // other mark is an arrow pointing up.
  return (
    <svg width="115" height="84" viewBox="0 0 115 84" fill="none" strokeWidth="2" strokeLinejoin="round" aria-hidden>
      <rect x="14" y="17" width="44" height="54" rx="6" transform="rotate(-10 36 44)" />
      <rect x="57" y="17" width="44" height="54" rx="6" transform="rotate(10 79 44)" />
      <rect x="33" y="8" width="49" height="62" rx="7" />
      <g data-mark={disabled ? 'refused' : 'accepted'} strokeWidth="3" strokeLinecap="round">
        {disabled ? (
          <>
            <circle cx="57.5" cy="39" r="13" />
            <path d="m48.5 30 18 18" />
          </>
        ) : (
          <path d="M57.5 52V27m-10 10 10-10 10 10" />
        )}
      </g>
    </svg>
  )
}
