import { plainText } from '@kestrove-ai/kvr-api-remotes'
import { type Chat, type ChatNode, type ChatTurn, isWritten } from '../chat.ts'
import { heightOf } from './text-height.ts'

/** A page is full with so many pixels, or so many turns. */
const PAGE_HEIGHT = 4000
const PAGE_TURNS = 12
const FRAME_HEIGHT = 90
const STEP_HEIGHT = 30
const IMAGES_HEIGHT = 250

/**
 * Turns that are drawn, compared and laid out together, so that a long conversation streams like a
 * short one. Later turns never change the pages before them.
 */
export function pagesOf({ order, turns }: Chat): ChatTurn[][] {
  const pages: ChatTurn[][] = []
  let height = Infinity
  for (const [index, id] of order.entries()) {
    const next = turns[order[index + 1] ?? '']
    // A turn without a question of its own tries the one before again, whose failure is over by that.
    const isRetried = next && next.nodes[0]?.kind !== 'user-message'
    const turn = isRetried ? withoutFailure(turns[id]!) : turns[id]!
    if (isRetried && !turn.nodes.length) continue
    if (height >= PAGE_HEIGHT || pages.at(-1)!.length === PAGE_TURNS) {
      pages.push([])
      height = 0
    }
    pages.at(-1)!.push(turn)
    height += heightOfTurn(turn)
  }
  return pages
}

const retried = new WeakMap<ChatTurn, ChatTurn>()

/** The same each time, as the turn is. */
function withoutFailure(turn: ChatTurn): ChatTurn {
  if (turn.end !== 'error') return turn
  const known = retried.get(turn) ?? { ...turn, nodes: turn.nodes.filter(({ kind }) => kind !== 'turn-error') }
  retried.set(turn, known)
  return known
}

const heights = new WeakMap<ChatTurn, number>()

/** About how many pixels high it is. */
export function heightOfTurn(turn: ChatTurn): number {
  const known = heights.get(turn)
  if (known !== undefined) return known
  const height = FRAME_HEIGHT + heightOfNodes(turn.nodes)
  heights.set(turn, height)
  return height
}

export function heightOfNodes(nodes: readonly ChatNode[]): number {
  let height = 0
  for (const node of nodes) {
    if (node.kind === 'text') height += heightOf(node.text)
    else if (isWritten(node))
      for (const part of node.content) height += part.type === 'text' ? heightOf(part.text) : IMAGES_HEIGHT
    else height += STEP_HEIGHT
  }
  return height
}

/** What was asked and answered, for a search through turns that are not drawn. */
export function textOf(nodes: readonly ChatNode[]): string {
  return nodes
    .flatMap((node) => {
      if (node.kind === 'text') return plainText(node.text)
      if (!isWritten(node)) return []
      return node.content.flatMap((part) => (part.type === 'text' ? part.text : []))
    })
    .join('\n\n')
}
