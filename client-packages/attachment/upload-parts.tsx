import X from 'lucide-react/icons/x'

/** Along the lower edge of what is on its way; endless while the upload does not tell how far it is. */
export function UploadProgress({ value }: { value: number | undefined }) {
  return (
    <span className="kvrAttachment_progress" data-endless={value === undefined || undefined} aria-hidden>
      <span style={{ width: value && `${100 * value}%` }} />
    </span>
  )
}

export function RemoveButton({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button type="button" className="kvrAttachment_remove" aria-label={label} onClick={onClick}>
      <X size={12} aria-hidden />
    </button>
  )
}
