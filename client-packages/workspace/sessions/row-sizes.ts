// What the style sheets give to each row. Whoever leaves out rows that nobody sees must know how much room they take.
export const ROW_HEIGHT = 32
export const ROW_GAP = 2
export const SECTION_GAP = 4
/** Stands right under the row above it. */
export const OVERFLOW_HEIGHT = 28
