import type { ComponentProps } from 'react'
import { Component, createRef } from 'react'

interface AnimatedListProps extends ComponentProps<'div'> {
  /** The `data-row-key` of each row, in order. */
  rowKeys: readonly string[]
  /** While false, rows take their places at once: the list is still loading, or somebody drags in it. */
  ready: boolean
  /** Another value means another list, whose rows have not moved but are new. */
  resetKey?: string | number
}

type Places = ReadonlyMap<string, number>

interface Before {
  /** Where the rows stood, when that is needed. */
  places?: Places
  /** The key of the row that has the focus. */
  focused?: string
}

/** More rows than this move at once: nobody could follow them, and measuring them takes time. */
const MOST_ROWS = 400
const MOTION = { id: 'kvr-list', duration: 180, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' }

/**
 * A list whose rows glide to their new places, and fade in where they are new. The focus of a row that goes
 * is its neighbour's.
 */
export class AnimatedList extends Component<AnimatedListProps> {
  readonly #list = createRef<HTMLDivElement>()

  override getSnapshotBeforeUpdate({ rowKeys, ready, resetKey }: AnimatedListProps): Before | null {
    const now = this.props
    if (sameOrder(rowKeys, now.rowKeys)) return null
    const focused = this.#rows().find((row) => row.contains(document.activeElement))?.dataset.rowKey
    const isCalm = ready && now.ready && resetKey === now.resetKey
    const isShort = Math.max(rowKeys.length, now.rowKeys.length) <= MOST_ROWS
    const glides = isCalm && isShort && !matchMedia('(prefers-reduced-motion: reduce)').matches
    return { focused, places: glides ? this.#places() : undefined }
  }

  override componentDidUpdate({ rowKeys }: AnimatedListProps, _state: unknown, before: Before | null): void {
    if (before?.focused && !this.props.rowKeys.includes(before.focused)) this.#focusNeighbour(rowKeys, before.focused)
    if (before?.places) this.#glide(before.places)
  }

  override render() {
    const { rowKeys, ready, resetKey, ...rest } = this.props
    return <div {...rest} ref={this.#list} />
  }

  #focusNeighbour(before: readonly string[], gone: string): void {
    const { rowKeys } = this.props
    const kindOf = (key = '') => key.split(':', 1)[0]
    const place = Math.min(before.indexOf(gone), rowKeys.length - 1)
    const near = [rowKeys[place], rowKeys[place - 1]]
    const neighbour = near.find((key) => kindOf(key) === kindOf(gone)) ?? near[0]
    const row = this.#rows().find(({ dataset }) => dataset.rowKey === neighbour)
    row?.focus()
  }

  #glide(before: Places): void {
    for (const row of this.#rows())
      for (const motion of row.getAnimations()) if (motion.id === MOTION.id) motion.cancel()
    const now = this.#places()
    for (const row of this.#rows()) {
      const from = before.get(row.dataset.rowKey!)
      const to = now.get(row.dataset.rowKey!)!
      if (from === undefined) row.animate({ opacity: [0, 1] }, MOTION)
      else if (from !== to) row.animate({ translate: [`0 ${from - to}px`, '0'] }, MOTION)
    }
  }

  #rows(): HTMLElement[] {
    return [...this.#list.current!.querySelectorAll<HTMLElement>('[data-row-key]')]
  }

  /** Within the list, so that scrolling counts for nothing. */
  #places(): Places {
    const { top } = this.#list.current!.getBoundingClientRect()
    return new Map(this.#rows().map((row) => [row.dataset.rowKey!, row.getBoundingClientRect().top - top]))
  }
}

function sameOrder(left: readonly string[], right: readonly string[]): boolean {
  return left.length === right.length && left.every((key, index) => key === right[index])
}
