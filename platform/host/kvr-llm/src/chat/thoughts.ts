const OPEN = '<think>'
const CLOSE = '</think>'

/** Thoughts that come behind words tell that those were thoughts too. */
type Piece = [kind: 'text' | 'reasoning', text: string]

/** Tells what a model thinks from what it says, where the endpoint leaves both in one text, some without the first mark. */
export class Thoughts {
  #place: 'beginning' | 'thoughts' | 'words' | 'answer' = 'beginning'
  /** The end of the text so far, where that may be half a mark. */
  #held = ''

  read(text: string): Piece[] {
    const all = this.#held + text
    const end = all.length - halfMark(all)
    this.#held = all.slice(end)
    return this.#sort(all.slice(0, end))
  }

  /** What was held back, when no more text comes. */
  rest(): Piece[] {
    const held = this.#held
    this.#held = ''
    return this.#sort(held)
  }

  #sort(text: string): Piece[] {
    switch (this.#place) {
      case 'beginning': {
        const start = text.trimStart()
        if (!start) return []
        const isThought = start.startsWith(OPEN)
        this.#place = isThought ? 'thoughts' : 'words'
        return this.#sort(isThought ? start.slice(OPEN.length) : text)
      }
      case 'thoughts':
        return text.includes(CLOSE) ? this.#split(text) : [['reasoning', text]]
      case 'words': {
        const [mark] = /.?<\/?think>/.exec(text) ?? []
        if (mark && !/^[`'"]|<think>/.test(mark)) return this.#split(text)
        // An answer may speak of the marks itself.
        if (mark) this.#place = 'answer'
        return [['text', text]]
      }
      case 'answer':
        return [['text', text]]
    }
  }

  #split(text: string): Piece[] {
    const end = text.indexOf(CLOSE)
    this.#place = 'answer'
    return [
      ['reasoning', text.slice(0, end)],
      ['text', text.slice(end + CLOSE.length)],
    ]
  }
}

/** How many characters at the end may be the beginning of a mark. */
function halfMark(text: string): number {
  const end = text.slice(text.lastIndexOf('<'))
  return end.startsWith('<') && (OPEN.startsWith(end) || CLOSE.startsWith(end)) ? end.length : 0
}
