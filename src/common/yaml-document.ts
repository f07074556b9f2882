import { LineCounter, parseDocument } from 'yaml'
import { messageOf } from './message-of.ts'

/** What a document holds; null when that is nothing. A refusal quotes none of it: there may be keys and passwords. */
export function parseYaml(text: string): unknown {
  const lineCounter = new LineCounter()
  const document = parseDocument(text, { lineCounter, prettyErrors: false, logLevel: 'error' })
  const problems = document.errors.map(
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

/** The parser quotes at the end of a message. */
function withoutQuote(message: string): string {
  return message.replace(/(?<=\S): .*|(?<= sequence) .*/s, '')
}
