export type Place = 'above' | 'below'

const PLAIN = '0123456789+-−=()'
const ABOVE = '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾'
const BELOW = '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎'

/** Numbers above or below the line, which would run together with those before them: 10³. Words stay as they are. */
export function withPlace(text: string, place: Place | undefined): string {
  if (!place || !/^[\d+\-−=()\s]+$/.test(text)) return text
  const signs = place === 'above' ? ABOVE : BELOW
  return text.replace(/\S/g, (sign) => signs[PLAIN.indexOf(sign)]!)
}

/** As markup names it. */
export function placeNamed(name: string | undefined): Place | undefined {
  return name === 'superscript' ? 'above' : name === 'subscript' ? 'below' : undefined
}

/** In half points. Less than this moves whole lines a little, and more is a way to write 10³. */
export const RAISED = 6

/** By how much letters are raised. */
export function placeAt(height: number): Place | undefined {
  return height > 0 ? 'above' : height < 0 ? 'below' : undefined
}

/** Says of words that they count no more, or that nobody sees them. The spaces around them stay outside. */
export function withMark(words: string, mark: string | undefined): string {
  return mark ? words.replace(/\S(?:.*\S)?/s, (seen) => `[${mark}: ${seen}]`) : words
}
