import type { FormEvent } from 'react'

type Field = HTMLInputElement | HTMLTextAreaElement

/** For a form: the browser says what breaks a rule in its own language, which may be none of the form's. */
export const CHINESE_RULES = {
  onInvalidCapture({ target }: FormEvent) {
    const field = target as Field
    field.setCustomValidity('')
    field.setCustomValidity(problemOf(field))
  },
  // With a text of its own a field counts as wrong, whatever it holds.
  onInputCapture: ({ target }: FormEvent) => (target as Field).setCustomValidity?.(''),
}

function problemOf({ validity, type, title, minLength }: Field): string {
  if (validity.valueMissing) return '请填写此项。'
  if (validity.typeMismatch) return type === 'email' ? '请输入正确的邮箱地址。' : '请输入以 https:// 开头的完整网址。'
  if (validity.patternMismatch) return `请输入 ${title}。`
  return validity.tooShort ? `请至少输入 ${minLength} 个字符。` : ''
}
