export type Place = 'above' | 'below'

const PLAIN = '0123456789+-−=()'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎'

/** Numbers above or below the line, which would run together with those before them: 10³. Words stay as they are. */
export function withPlace(text: string, place: Place | undefined): string {
  if (!place || !/^[\d+\-−=()\s]+$/.test(text)) return text
  const signs = place === 'above' ? RAISED : LOWERED
  return text.replace(/\S/g, (sign) => signs[PLAIN.indexOf(sign)]!)
}

/** As markup names it. */
export function placeNamed(name: string | undefined): Place | undefined {
  return name === 'superscript' ? 'above' : name === 'subscript' ? 'below' : undefined
}

/** By how much letters are raised. */
export function placeAt(height: number): Place | undefined {
  return height > 0 ? 'above' : height < 0 ? 'below' : undefined
}
