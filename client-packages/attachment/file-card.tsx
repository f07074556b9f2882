/*
 * Draws one document of a draft with its name, a line about its state and a button to remove it.
 * The state decides nearly everything: the icon, the second line, the progress bar, and whether
 * the body is a plain group or a button that retries the upload.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import type { ConversationTexts } from '@kestrove-ai/kvr-client-ui-conversation/client'
import { FileTypeIcon, fileExtension, fileSizeText, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import { RemoveButton, UploadProgress } from './upload-parts.tsx'

interface FileCardProps {
  name: string
  bytes: number
  state: 'uploading' | 'ready' | 'error'
  /** From 0 to 1. */
  progress?: number
  /** Why the host did not take it. */
  refusal?: string
  labels: ReturnType<typeof fileCardLabels>
  onRemove: () => void
  onRetry: () => void
}

/**
 * Only the labels of the two actions carry the name, so that a screen reader can tell the buttons
 * of several cards apart.
 */
export function fileCardLabels(t: Translate<ConversationTexts>, name: string) {
  return {
    label: t('file.pending'),
    remove: t('file.remove', { name }),
    uploading: t('file.uploading'),
    failed: t('file.uploadFailed'),
    retry: t('file.retry', { name }),
  }
}

export function FileCard({ name, bytes, state, progress, refusal, labels, onRemove, onRetry }: FileCardProps) {
  // `Plan.markdowns` gives `MARKDOWN`. A name without an extension gives nothing, and the filter
  // below then leaves just the size, with no stray space.
  const kind = fileExtension(name).toUpperCase().slice(0, 8)
  const about = [kind, fileSizeText(bytes)].filter(Boolean).join(' ')
  // The host's own reason wins over the general text.
  const failure = refusal ?? labels.failed
  // Shared by both bodies below, so a failed card reads like the others.
  const text = (
    <>
      <span>{name}</span>
      <small>{{ uploading: labels.uploading, error: failure, ready: about }[state]}</small>
    </>
  )
  return (
    <div className="kvrFileCard" data-state={state} title={name}>
      <span className="kvrFileCard_icon">
        {state === 'uploading' ? <Spinner size={20} /> : <FileTypeIcon path={name} size={20} />}
      </span>
      {state === 'error' ? (
        <button
          type="button"
          className="kvrFileCard_body"
          title={`${name}\n${failure}`}
          aria-label={labels.retry}
          aria-description={failure}
          onClick={onRetry}
        >
          {text}
        </button>
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: the elements that mean a group are made for forms.
        <div className="kvrFileCard_body" role="group" aria-label={labels.label} aria-busy={state === 'uploading'}>
          {text}
        </div>
      )}
      {state === 'uploading' && <UploadProgress value={progress} />}
      <RemoveButton label={labels.remove} onClick={onRemove} />
    </div>
  )
}
