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

/** More rows than this move at once: nobody could follow them, and measuring them takes time. */
const MOST_ROWS = 400
const MOTION = { id: 'kvr-list', duration: 180, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' }

/** A list whose rows glide to their new places, and fade in where they are new. */
export class AnimatedList extends Component<AnimatedListProps> {
  private readonly list = createRef<HTMLDivElement>()

  /** Where the rows stood, when that is needed. */
  override getSnapshotBeforeUpdate({ rowKeys, ready, resetKey }: AnimatedListProps): Places | null {
    const now = this.props
    if (!ready || !now.ready || resetKey !== now.resetKey) return null
    if (Math.max(rowKeys.length, now.rowKeys.length) > MOST_ROWS || sameOrder(rowKeys, now.rowKeys)) return null
    return matchMedia('(prefers-reduced-motion: reduce)').matches ? null : this.places()
  }

  override componentDidUpdate(_props: AnimatedListProps, _state: unknown, before: Places | null): void {
    if (!before) return
    for (const row of this.rows())
      for (const motion of row.getAnimations()) if (motion.id === MOTION.id) motion.cancel()
    const now = this.places()
    for (const row of this.rows()) {
      const [from, to] = [before.get(row.dataset.rowKey!), now.get(row.dataset.rowKey!)!]
      if (from === undefined) row.animate({ opacity: [0, 1] }, MOTION)
      else if (from !== to) row.animate({ translate: [`0 ${from - to}px`, '0'] }, MOTION)
    }
  }

  override render() {
    const { rowKeys, ready, resetKey, ...rest } = this.props
    return <div {...rest} ref={this.list} />
  }

  private rows(): HTMLElement[] {
    return [...this.list.current!.querySelectorAll<HTMLElement>('[data-row-key]')]
  }

  /** Within the list, so that scrolling counts for nothing. */
  private places(): Places {
    const { top } = this.list.current!.getBoundingClientRect()
    return new Map(this.rows().map((row) => [row.dataset.rowKey!, row.getBoundingClientRect().top - top]))
  }
}

function sameOrder(left: readonly string[], right: readonly string[]): boolean {
  return left.length === right.length && left.every((key, index) => key === right[index])
}
