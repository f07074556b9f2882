/*
 * Draws one image that is being attached, as one of two buttons chosen by `state`: one that opens
 * the image, with a progress line while it uploads, or one for an upload that failed. The remove
 * button stands beside either of them, so an image can be taken away in every state.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { Tooltip, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import RotateCw from 'lucide-react/icons/rotate-cw'
import { RemoveButton, UploadProgress } from './upload-parts.tsx'

interface ImageThumbnailProps {
  t: Translate<ConversationTexts>
  src: string
  name: string
  state: 'uploading' | 'ready' | 'error'
  /** From 0 to 1. */
  progress?: number
  /** Why the host does not take it: trying again would not help. */
  refusal?: string
  open: () => void
  onRemove: () => void
  onRetry: () => void
}

export function ImageThumbnail(props: ImageThumbnailProps) {
  const { t, src, name, state, progress, onRemove } = props
  return (
    <div className="kvrImageThumbnail" data-state={state}>
      {state === 'error' ? (
        <FailedImage {...props} />
      ) : (
        <button type="button" title={t('image.openOriginal')} aria-busy={state === 'uploading'} onClick={props.open}>
          <img src={src} alt={name} />
        </button>
      )}
      {state === 'uploading' && <UploadProgress value={progress} />}
      <RemoveButton label={t('image.remove', { name })} onClick={onRemove} />
    </div>
  )
}

/**
 * Whether `refusal` is set switches label, icon and click together: with it the button shows a
 * warning and has no handler, without it a click calls `onRetry`. The checks are against
 * undefined, so an empty string would still count as a refusal.
 */
function FailedImage({ t, src, name, refusal, onRetry }: ImageThumbnailProps) {
  return (
    <Tooltip label={refusal ?? t('file.uploadFailed')} side="top" delay={300} byClick={refusal !== undefined}>
      <button
        type="button"
        aria-label={refusal ?? t('file.retry', { name })}
        onClick={refusal === undefined ? onRetry : undefined}
      >
        {/* The host may refuse it because it is no image. */}
        <img src={src} alt="" onError={({ currentTarget }) => currentTarget.toggleAttribute('hidden', true)} />
        {refusal === undefined ? <RotateCw size={16} aria-hidden /> : <WarningIcon size={16} />}
      </button>
    </Tooltip>
  )
}
