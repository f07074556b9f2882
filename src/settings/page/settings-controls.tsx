import type { ReactNode } from 'react'
import { useId } from 'react'

export function Group({ title, intro, children }: { title: string; intro: string; children: ReactNode }) {
  const id = useId()
  return (
    <section className="kvrDesktopSettings__group" aria-labelledby={id}>
      <h3 id={id}>{title}</h3>
      <p>{intro}</p>
      {children}
    </section>
  )
}

interface ChoiceProps {
  title: string
  body: string
  /** A mark after the title. */
  status?: string
  selected: boolean
  disabled: boolean
  action: () => void
  /** What else can be done with it. */
  aside?: ReactNode
}

/** One choice of a radio group. It counts at once, so it is reached by Tab and chosen on purpose. */
export function Choice({ title, body, status, selected, disabled, action, aside }: ChoiceProps) {
  return (
    <div className="kvrDesktopSettings__choice">
      {/* biome-ignore lint/a11y/useSemanticElements: the arrow keys would choose every radio input on the way. */}
      <button
        type="button"
        role="radio"
        aria-checked={selected}
        // Not `disabled`: while the choice is being stored, the focus stays.
        aria-disabled={disabled || undefined}
        tabIndex={disabled ? -1 : 0}
        onClick={disabled || selected ? undefined : action}
      >
        <span>
          {title}
          {status && <small>{status}</small>}
        </span>
        <span>{body}</span>
      </button>
      {aside}
    </div>
  )
}

interface ToggleRowProps {
  label: string
  checked: boolean
  disabled: boolean
  onChange: (checked: boolean) => void
}

export function ToggleRow({ label, checked, disabled, onChange }: ToggleRowProps) {
  return (
    <label className="kvrDesktopSettings__toggle">
      <span>{label}</span>
      <button
        type="button"
        role="switch"
        aria-checked={checked}
        aria-disabled={disabled || undefined}
        onClick={disabled ? undefined : () => onChange(!checked)}
      />
    </label>
  )
}
