import { foldedText } from '@kestrove-ai/kvr-api-remotes'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { type RefObject, useEffect } from 'react'
import type { ChatTurn } from '../chat.ts'
import { textOf } from './timeline-pages.ts'

interface Wanted {
  sessionId: string
  words: string
}

/** What the user looked for in the conversation that is opened next. */
export const wantedWords = createSnapshotStore<Wanted | null>(null)

const HIGHLIGHT = 'kvr-found'
/** What is drawn on the way to the words may move them, and is drawn anew itself. */
const MOST_FRAMES = 30

interface Searched {
  words: string | undefined
  pages: readonly (readonly ChatTurn[])[]
  content: RefObject<HTMLElement | null>
  leaveEnd: () => void
}

/** Brings the words in sight, and marks them until others are looked for. */
export function useFoundWords({ words, pages, content, leaveEnd }: Searched): void {
  useEffect(() => {
    const phrase = foldedText(words?.trim() ?? '')
    if (!phrase) return
    const pageWith = (word: string) =>
      pages.findIndex((turns) => turns.some(({ nodes }) => foldedText(textOf(nodes)).includes(word)))
    // The words may stand apart from each other.
    const wanted = [phrase, ...phrase.split(/\s+/)].find((word) => pageWith(word) >= 0) ?? phrase
    const index = pageWith(wanted)
    const page = content.current!.children[index]
    const scroller = content.current!.parentElement!
    if (!page || index < 0) return
    wantedWords.set(null)
    leaveEnd()
    page.scrollIntoView()
    let frames = 0
    const look = () => {
      frames += 1
      const range = rangeOf(page, wanted)
      const place = range?.startContainer.parentElement
      place?.scrollIntoView({ block: 'center' })
      if (range) center(range, scroller)
      if (range && !place?.closest('[hidden]')) CSS.highlights.set(HIGHLIGHT, new Highlight(range))
      if (frames < MOST_FRAMES) requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  }, [words])
}

/** The element with the words may be far longer than what can be seen of it. */
function center(range: Range, scroller: HTMLElement): void {
  for (let box = range.startContainer.parentElement; box && scroller.contains(box); box = box.parentElement) {
    const { top, bottom, height } = range.getBoundingClientRect()
    if (!height) return
    const frame = box.getBoundingClientRect()
    if (box.scrollHeight > box.clientHeight) box.scrollTop += (top + bottom - frame.top - frame.bottom) / 2
  }
}

/** The first place where an element says this, across all that stands for bold or coloured words. */
function rangeOf(element: Element, words: string): Range | undefined {
  const nodes: { node: Node; start: number }[] = []
  let text = ''
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    nodes.push({ node: walker.currentNode, start: text.length })
    text += walker.currentNode.nodeValue
  }
  const start = foldedText(text).indexOf(words)
  if (start < 0) return undefined
  const range = document.createRange()
  const at = (place: number) => nodes.findLast((one) => one.start <= place)!
  const first = at(start)
  const last = at(start + words.length - 1)
  range.setStart(first.node, start - first.start)
  range.setEnd(last.node, start + words.length - last.start)
  return range
}
