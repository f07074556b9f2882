import { type Document, isScalar, LineCounter, type Pair, parseDocument, visit } from 'yaml'
import { messageOf } from './message-of.ts'

/** What a document holds; null when that is nothing. A refusal quotes none of it: there may be keys and passwords. */
export function parseYaml(text: string): unknown {
  const lineCounter = new LineCounter()
  const document = parseDocument(text, { lineCounter, prettyErrors: false, logLevel: 'error', uniqueKeys: false })
  const problems = [...document.errors, ...repeatedKeys(document)].map(
    ({ pos, message }) => `line ${lineCounter.linePos(pos[0]).line}: ${withoutQuote(message)}`,
  )
  if (problems.length) throw new Error(problems.join('; '))
  try {
    return document.toJS()
  } catch (error) {
    // An alias without its anchor.
    throw new Error(withoutQuote(messageOf(error)))
  }
}

/** The parser would compare each key with all others of its map: for long lock files that takes minutes. */
function repeatedKeys(document: Document.Parsed): { pos: [number]; message: string }[] {
  const repeated: { pos: [number]; message: string }[] = []
  visit(document, {
    Map(_key, { items }) {
      const keys = new Set<unknown>()
      for (const { key } of items as Pair[]) {
        if (!isScalar(key)) continue
        if (keys.has(key.value)) repeated.push({ pos: [key.range![0]], message: 'Map keys must be unique' })
        keys.add(key.value)
      }
    },
  })
  return repeated
}

/** The parser quotes at the end of a message. */
function withoutQuote(message: string): string {
  return message.replace(/(?<=\S): .*|(?<= sequence) .*/s, '')
}
