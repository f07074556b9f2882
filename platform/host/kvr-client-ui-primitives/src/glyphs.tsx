/*
 * Draws small decorative glyphs, either as lucide icons or as bare spans sized inline and styled
 * by class. They hold no state and are hidden from assistive technology, so the control or text
 * around them has to carry the meaning.
 */
import { clsx } from 'clsx'
import Ellipsis from 'lucide-react/icons/ellipsis'
import ThumbsDown from 'lucide-react/icons/thumbs-down'
import ThumbsUp from 'lucide-react/icons/thumbs-up'
import TriangleAlert from 'lucide-react/icons/triangle-alert'

export function LikeIcon({ filled = false, size = 16 }: { filled?: boolean; size?: number | string }) {
  // `currentColor` fills the shape with the text colour around it; `none` leaves just the outline.
  return <ThumbsUp size={size} fill={filled ? 'currentColor' : 'none'} aria-hidden />
}

export function DislikeIcon({ filled = false, size = 16 }: { filled?: boolean; size?: number | string }) {
  return <ThumbsDown size={size} fill={filled ? 'currentColor' : 'none'} aria-hidden />
}

export function WarningIcon({ size = 16 }: { size?: number | string }) {
  return <TriangleAlert size={size} aria-hidden />
}

export function MoreIcon({ size = 16 }: { size?: number | string }) {
  return <Ellipsis size={size} aria-hidden />
}

export function Spinner({ size = 14 }: { size?: number }) {
  return <span className="kvr-spinner" style={{ width: size, height: size }} aria-hidden />
}

/** The state of something that works on its own. Whoever shows it also says it in words. */
export function StateDot({
  state,
  size = 8,
  className,
}: {
  /**
   * Ends up in `data-state` and changes nothing else here, so styles must key on that attribute.
   */
  state: 'ongoing' | 'warning' | 'failed' | 'done' | 'idle'
  size?: number
  className?: string
}) {
  return (
    <span
      className={clsx('kvr-state-dot', className)}
      data-state={state}
      style={{ width: size, height: size }}
      aria-hidden
    />
  )
}
