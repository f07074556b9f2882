import { type PointerEvent, type RefObject, useEffect, useState } from 'react'

/** Less than this is not worth a motion. */
const MIN_TITLE_REVEAL_PX = 8
const TITLE_MARQUEE_PX_PER_MS = 0.03

interface TitleMarquee {
  enter(event?: PointerEvent): void
  leave(): void
}

/** Scrolls a title that is cut off slowly to its end, and back at once. */
export function useTitleMarquee(title: RefObject<HTMLElement | null>): TitleMarquee {
  const [marquee] = useState(() => createMarquee(title))
  useEffect(() => marquee.stop, [marquee])
  return marquee
}

function createMarquee(title: RefObject<HTMLElement | null>): TitleMarquee & { stop: () => void } {
  let isRevealing = false
  let frame = 0
  const stop = () => cancelAnimationFrame(frame)

  return {
    stop,
    enter(event) {
      const element = title.current
      if (event?.pointerType === 'touch' || !element || isRevealing) return
      isRevealing = true
      const range = element.scrollWidth - element.clientWidth
      if (range <= MIN_TITLE_REVEAL_PX) return
      if (matchMedia('(prefers-reduced-motion: reduce)').matches) {
        placeTitle(element, range, range)
        return
      }
      let left = 0
      let before: number | undefined
      const move = (time: number) => {
        left += (time - (before ?? time)) * TITLE_MARQUEE_PX_PER_MS
        before = time
        placeTitle(element, Math.min(left, range), range)
        if (left < range) frame = requestAnimationFrame(move)
      }
      stop()
      frame = requestAnimationFrame(move)
    },
    leave() {
      // Touching a title that rests costs a layout, for each row that is drawn.
      if (!isRevealing) return
      isRevealing = false
      stop()
      if (title.current) restTitle(title.current)
    },
  }
}

/** The marks let the title fade where it goes on. */
function placeTitle(element: HTMLElement, left: number, range: number): void {
  element.scrollTo({ left, behavior: 'instant' })
  element.toggleAttribute('data-scrolled', left > 0)
  element.toggleAttribute('data-clipped', left < range)
}

function restTitle(element: HTMLElement): void {
  element.scrollTo({ left: 0, behavior: 'instant' })
  element.removeAttribute('data-scrolled')
  element.removeAttribute('data-clipped')
}
