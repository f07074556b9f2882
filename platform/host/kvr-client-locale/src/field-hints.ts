import { fieldHints } from './field-hint-texts.ts'
import { chooseLanguage } from './languages.ts'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/**
 * The browser says what is wrong with a field in its own language, which is mostly English: other languages are often
 * not installed with it. From now on it says so in that of the page, or of the part around the field.
 */
export function translateFieldHints(): () => void {
  const ended = new AbortController()
  const { signal } = ended
  const ours = new WeakSet<EventTarget>()
  const forget = (field: Field) => {
    if (ours.delete(field)) field.setCustomValidity('')
  }
  const explain = ({ target }: Event) => {
    const field = target as Field
    forget(field)
    // What a form has found out itself it also says itself.
    const hint = !field.validity.customError && hintFor(field)
    if (!hint) return
    ours.add(field)
    field.setCustomValidity(hint)
  }
  // With a hint a field counts as wrong, whatever it holds.
  const check = ({ target }: Event) => forget(target as Field)
  // A click may send the form, whose other fields and buttons can have made this one right meanwhile.
  const checkForm = ({ target }: Event) => {
    const button = (target as Element).closest<HTMLButtonElement>('button')
    const form = button ? button.form : (target as Element).closest('form')
    for (const field of form?.elements ?? []) forget(field as Field)
  }
  document.addEventListener('click', checkForm, { capture: true, signal })
  document.addEventListener('invalid', explain, { capture: true, signal })
  document.addEventListener('input', check, { capture: true, signal })
  document.addEventListener('change', check, { capture: true, signal })
  return () => ended.abort()
}

function hintFor(field: Field): string | undefined {
  const { validity, title, type } = field
  const texts = fieldHints[chooseLanguage([field.closest<HTMLElement>('[lang]')?.lang ?? 'en'])]
  const { min = '', max = '', minLength = 0 } = field as Partial<HTMLInputElement>
  if (validity.valueMissing) return texts.missing
  if (validity.typeMismatch) return type === 'email' ? texts.email : texts.address
  if (validity.patternMismatch && title) return texts.pattern.replace('{what}', title)
  if (validity.tooShort) return texts.short.replace('{n}', String(minLength))
  if (validity.rangeUnderflow) return texts.low.replace('{n}', min)
  if (validity.rangeOverflow) return texts.high.replace('{n}', max)
  return validity.badInput || validity.stepMismatch ? texts.number : undefined
}
