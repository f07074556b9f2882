import type { Chat, ChatTurn } from './chat.ts'

/** A page is full with so many characters, or so many turns. */
const PAGE_WEIGHT = 8000
const PAGE_TURNS = 12
/** What a turn takes beside its texts, and each of its steps. */
const FRAME = 200
const STEP = 60

/**
 * Turns that are drawn, compared and laid out together, so that a long conversation streams like a
 * short one. Later turns never change the pages before them.
 */
export function pagesOf({ order, turns }: Chat): ChatTurn[][] {
  const pages: ChatTurn[][] = []
  let weight = Infinity
  for (const id of order) {
    const turn = turns[id]!
    if (weight >= PAGE_WEIGHT || pages.at(-1)!.length === PAGE_TURNS) {
      pages.push([])
      weight = 0
    }
    pages.at(-1)!.push(turn)
    weight += weightOf(turn)
  }
  return pages
}

const weights = new WeakMap<ChatTurn, number>()

/** Characters, or what takes as much room. */
export function weightOf(turn: ChatTurn): number {
  const known = weights.get(turn)
  if (known !== undefined) return known
  let weight = FRAME
  for (const node of turn.nodes) {
    if (node.kind === 'text') weight += node.text.length
    else if (node.kind === 'user-message' && !node.report)
      for (const part of node.content) weight += part.type === 'text' ? part.text.length : 10 * STEP
    else weight += STEP
  }
  weights.set(turn, weight)
  return weight
}
