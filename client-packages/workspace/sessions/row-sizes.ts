// What the style sheets give to each row: a list leaves out the rows out of sight, and keeps as much room for them.
export const ROW_HEIGHT = 32
export const ROW_GAP = 2
export const SECTION_GAP = 4
/** Stands right under the row above it. */
export const OVERFLOW_HEIGHT = 28
