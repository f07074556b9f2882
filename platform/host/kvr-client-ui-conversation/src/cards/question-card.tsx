import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { UserQuestion, UserRequest } from '@kestrove-ai/kvr-session'
import { useId, useState } from 'react'
import { useTexts } from '../use-texts.ts'

interface Given {
  /** Options by their labels. */
  chosen: string[]
  typed: string
}

const NOTHING: Given = { chosen: [], typed: '' }

type Filled = Readonly<Record<string, Given>>

/**
 * What has been filled in and has not arrived, the latest last. It outlives the page: after a restart the same question
 * stands there again, under another id.
 */
const unsent = createSnapshotStore<readonly { key: string; given: Filled }[]>([], { persist: 'kvr.answers' })
/** Answers to questions that were withdrawn would gather. */
const MOST_KEPT = 20

function keep(key: string, given?: Filled): void {
  const others = unsent.getSnapshot().filter((other) => other.key !== key)
  unsent.set([...others, ...(given ? [{ key, given }] : [])].slice(-MOST_KEPT))
}

interface QuestionCardProps {
  request: Extract<UserRequest, { kind: 'question' }>
  turn?: string
  busy: boolean
  /** Nothing when the user skips them all. Answers whether it has arrived. */
  send: (answers: Record<string, string[]> | null) => Promise<boolean>
}

export function QuestionCard({ request: { id, callId = id, questions }, turn, busy, send }: QuestionCardProps) {
  const t = useTexts()
  // Some models give their calls the same ids in every turn.
  const key = JSON.stringify([turn, callId, questions])
  const [given, setGiven] = useState(() => unsent.getSnapshot().find((one) => one.key === key)?.given ?? {})
  const change = (question: string, next: Given) => {
    const all = { ...given, [question]: next }
    keep(key, all)
    setGiven(all)
  }
  const answers = Object.fromEntries(questions.map((question) => [question.id, answersOf(given[question.id])]))
  const isAnswered = Object.values(answers).some((texts) => texts.length)
  const finish = async (result: Record<string, string[]> | null) => {
    if (!busy && (await send(result))) keep(key)
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (isAnswered) void finish(answers)
      }}
    >
      {questions.map((question) => (
        <Question
          key={question.id}
          question={question}
          given={given[question.id] ?? NOTHING}
          change={(next) => change(question.id, next)}
        />
      ))}
      <div className="kvr-request-actions">
        <Button type="submit" look="primary" disabled={!isAnswered} busy={busy}>
          {t('request.answer')}
        </Button>
        <Button look="quiet" onClick={() => finish(null)}>
          {t('request.skip')}
        </Button>
      </div>
    </form>
  )
}

function answersOf({ chosen, typed } = NOTHING): string[] {
  return typed.trim() ? [...chosen, typed.trim()] : chosen
}

interface QuestionProps {
  question: UserQuestion
  given: Given
  change: (next: Given) => void
}

/** Options and a field for everything else. Where only one answer counts, typing one takes the option back. */
function Question({ question: { id, text, options, multiple }, given, change }: QuestionProps) {
  const t = useTexts()
  const name = useId()
  const toggle = (label: string, on: boolean) => {
    if (!multiple) return change({ chosen: [label], typed: '' })
    const others = given.chosen.filter((other) => other !== label)
    change({ ...given, chosen: on ? [...others, label] : others })
  }
  return (
    <fieldset aria-labelledby={`${name}text`} data-question-key={id}>
      <header>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long question is scrolled by keyboard too. */}
        <h3 id={`${name}text`} tabIndex={0}>
          {text}
        </h3>
      </header>
      <div data-question-scroll>
        {options.map(({ label, description }) => (
          <label key={label}>
            <input
              type={multiple ? 'checkbox' : 'radio'}
              name={name}
              checked={given.chosen.includes(label)}
              onChange={(event) => toggle(label, event.target.checked)}
            />
            <span>
              {label}
              {description && <small>{description}</small>}
            </span>
          </label>
        ))}
        <input
          type="text"
          value={given.typed}
          placeholder={t(options.length ? 'request.other' : 'request.type')}
          aria-label={options.length ? t('request.other') : text}
          onChange={({ target: { value } }) => change({ chosen: multiple || !value ? given.chosen : [], typed: value })}
        />
      </div>
    </fieldset>
  )
}
