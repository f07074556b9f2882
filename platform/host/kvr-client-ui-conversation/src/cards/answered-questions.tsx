import type { ToolNode } from '../chat.ts'

/** What an agent has asked and the user has answered: part of the conversation, and not of a step to be opened. */
export function AnsweredQuestions({ answers }: { answers: readonly Answered[] }) {
  return (
    <dl className="kvr-answers">
      {answers.map(({ question, answer }) => (
        <div key={question}>
          <dt>{question}</dt>
          <dd>{answer === NO_ANSWER ? '–' : answer}</dd>
        </div>
      ))}
    </dl>
  )
}

interface Answered {
  question: string
  answer: string
}

const ARROW = '\n→ '
const NO_ANSWER = '(no answer)'

/** Nothing for other calls, and for questions that the user has skipped. */
export function answeredIn({ name, input, result }: ToolNode): Answered[] {
  const asked = name === 'ask_user' && (input as { questions?: { question?: unknown }[] } | undefined)?.questions
  if (!Array.isArray(asked)) return []
  let rest = result?.content.map((part) => (part.type === 'text' ? part.text : '')).join('') ?? ''
  const found: Answered[] = []
  // From the last one up: an answer may have any text, but a question stands there as it was asked.
  for (const { question } of asked.toReversed()) {
    const at = rest.lastIndexOf(question + ARROW)
    if (typeof question !== 'string' || at < 0) return []
    found.unshift({ question, answer: rest.slice(at + question.length + ARROW.length).trim() })
    rest = rest.slice(0, at)
  }
  return found
}
