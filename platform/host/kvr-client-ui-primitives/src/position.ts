import type { CSSProperties } from 'react'

export type Side = 'top' | 'bottom' | 'left' | 'right'
/** Which edge of the anchor the floating element keeps to. */
export type Align = 'start' | 'center' | 'end'

const names = new WeakMap<HTMLElement, string>()
let named = 0

/**
 * Places a floating element beside an anchor. The browser does the work, so it follows scrolling and
 * turns to another side where there is no room.
 */
export function placeBeside(anchor: HTMLElement, side: Side, align: Align): CSSProperties {
  return {
    positionAnchor: anchorName(anchor),
    positionArea: align === 'center' ? side : `${side} ${span(side, align)}`,
    positionTryFallbacks: 'flip-block, flip-inline, flip-block flip-inline',
  } as CSSProperties
}

function span(side: Side, align: Align): string {
  const beside = side === 'left' || side === 'right'
  if (align === 'start') return beside ? 'span-bottom' : 'span-right'
  return beside ? 'span-top' : 'span-left'
}

/** The name stays on the element: several floating elements may hang on one anchor. */
function anchorName(anchor: HTMLElement): string {
  let name = names.get(anchor)
  if (!name) {
    named += 1
    name = `--kvr-anchor-${named}`
    names.set(anchor, name)
    anchor.style.setProperty('anchor-name', name)
  }
  return name
}
