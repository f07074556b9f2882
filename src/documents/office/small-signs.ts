const PLAIN = '0123456789+-−=()'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎'

/** Numbers above or below the line, which would run together with those before them: 10³. Words stay as they are. */
export function withPlace(text: string, place: 'above' | 'below' | undefined): string {
  if (!place || !/^[\d+\-−=()\s]+$/.test(text)) return text
  const signs = place === 'above' ? RAISED : LOWERED
  return text.replace(/\S/g, (sign) => signs[PLAIN.indexOf(sign)]!)
}

/** As markup names it. */
export function placeNamed(name: string | undefined): 'above' | 'below' | undefined {
  return name === 'superscript' ? 'above' : name === 'subscript' ? 'below' : undefined
}
