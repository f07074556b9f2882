import { type ReactNode, useId } from 'react'

/** One setting: what it is at the start of the row, the control at its end. */
export function Row({ label, hint, children }: { label: string; hint?: string; children: ReactNode }) {
  return (
    <div className="kvr-settings-row">
      <div>
        <span>{label}</span>
        {hint && <small>{hint}</small>}
      </div>
      {children}
    </div>
  )
}

/** A few choices side by side. */
export function Choices<T extends string>({
  label,
  value,
  options,
  disabled,
  onChange,
}: {
  label: string
  value: T
  options: readonly { value: T; label: ReactNode; name?: string }[]
  disabled?: boolean
  onChange: (value: T) => void
}) {
  const group = useId()
  return (
    <div className="kvr-settings-choices" role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} title={option.name}>
          <input
            type="radio"
            name={group}
            checked={option.value === value}
            disabled={disabled}
            aria-label={option.name}
            onChange={() => onChange(option.value)}
          />
          <span>{option.label}</span>
        </label>
      ))}
    </div>
  )
}

/** A line to write in, with its name above and what it is for below. */
export function Field({
  label,
  hint,
  action,
  ...input
}: { label: string; hint?: string; action?: ReactNode } & React.ComponentProps<'input'>) {
  const id = useId()
  return (
    <div className="kvr-settings-field">
      <div>
        <label htmlFor={id}>{label}</label>
        {action}
      </div>
      <input
        id={id}
        type="text"
        spellCheck={false}
        autoComplete="off"
        aria-describedby={hint && `${id}hint`}
        {...input}
      />
      {hint && <small id={`${id}hint`}>{hint}</small>}
    </div>
  )
}
