/*
 * Draws one tool call as a row that opens to its arguments, files and result, with its images
 * below. ToolStep takes the words from describeInput and the state from outcomeOf, and passes the
 * body to Step as a function. Result reduces the content to text, and Output folds it when it is
 * long or lacks its middle; `readOutput` is only called when the reader asks for such a middle. A
 * call that holds answered questions is shown as those instead.
 */
import { legible } from '@kestrove-ai/kvr-api-remotes'
import { Button, Spinner, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ToolCard, ToolResult } from '@kestrove-ai/kvr-session'
import FileText from 'lucide-react/icons/file-text'
import Globe from 'lucide-react/icons/globe'
import PencilLine from 'lucide-react/icons/pencil-line'
import Search from 'lucide-react/icons/search'
import SquareTerminal from 'lucide-react/icons/square-terminal'
import Wrench from 'lucide-react/icons/wrench'
import { memo, useState } from 'react'
import { AnsweredQuestions, answeredIn } from '../cards/answered-questions.tsx'
import type { ToolNode } from '../chat.ts'
import { useTexts } from '../use-texts.ts'
import { Elapsed } from './elapsed.tsx'
import { Images } from './images.tsx'
import { Step } from './steps.tsx'
import { describeInput } from './tool-input.ts'
import { type Outcome, outcomeOf } from './tool-outcome.ts'

interface ToolStepProps {
  call: ToolNode
  /**
   * Whether the turn goes on. Without a result, a call of an ended turn counts as unanswered and
   * no longer as running.
   */
  running: boolean
  /** Answers the whole text of a result that came without its middle. */
  readOutput: (callId: string) => Promise<string>
}

/** A call of a tool in one row: what it does, to what, and how it went. */
export const ToolStep = memo(function ToolStep({ call, running, readOutput }: ToolStepProps) {
  const t = useTexts()
  const { name, input, card, result } = call
  const { purpose, summary, full } = describeInput(input)
  const outcome = outcomeOf(call, running)
  // The card's own kind wins; the name is only searched for hints when there is no card.
  const Icon = ICONS[card?.kind ?? kindOf(name)]
  // Places from the card replace the summary in the row. The open step lists them only if there
  // are several, as a single one would say nothing new.
  const files = card?.locations ?? []
  const [waited, setWaited] = useState(false)
  // Set while rendering, and only once, or React would render without end. It stays true after the
  // answer, so that the time shown doesn't count from `startedAt` and include the user's own time
  // to decide.
  if (call.waitsFor === 'user' && !waited) setWaited(true)
  const answers = answeredIn(call)
  // Must stay below the hooks, which React needs in the same number and order on each render.
  if (answers.length) return <AnsweredQuestions answers={answers} />
  return (
    <>
      <Step
        icon={<Icon size={15} aria-hidden />}
        title={titleOf(call, purpose, t)}
        summary={files.length ? files.map(placeOf).join(', ') : legible(summary)}
        status={outcome && <Status outcome={outcome} since={waited ? undefined : call.startedAt} />}
      >
        {() => (
          <>
            {full && <pre>{legible(full)}</pre>}
            {files.length > 1 && (
              <ul className="kvr-step-files">
                {files.map((file, index) => (
                  <li key={index}>{placeOf(file)}</li>
                ))}
              </ul>
            )}
            {result && <Result result={result} failed={outcome?.look === 'failed'} readOutput={readOutput} />}
          </>
        )}
      </Step>
      {/* Seen without opening the step: what a tool shows is often what it was called for. */}
      {result && <Images content={result.content} width={200} height={110} />}
    </>
  )
})

/**
 * A running call shows a spinner and the time, and its text gets the class `kvr-hidden`. Waiting
 * and quiet ones have their text alone.
 */
function Status({ outcome: { look, text, values }, since }: { outcome: Outcome; since?: number }) {
  const t = useTexts()
  return (
    <span className="kvr-step-status" data-look={look}>
      {look === 'running' && <Spinner size={12} />}
      {look === 'failed' && <WarningIcon size={13} />}
      <span className={look === 'running' ? 'kvr-hidden' : undefined}>{t(text, values)}</span>
      {look === 'running' && <Elapsed since={since} />}
    </span>
  )
}

interface ResultProps extends Pick<ToolStepProps, 'readOutput'> {
  result: ToolResult
  failed: boolean
}

function Result({ result: { callId, content, leftOutAt }, failed, readOutput }: ResultProps) {
  const t = useTexts()
  const text = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
  // Content without text, such as images alone, needs no box here, as ToolStep draws the images.
  // An empty list goes on and gets the text for no output.
  if (!text && content.length) return null
  return (
    <Output
      text={text || t('tool.noOutput')}
      leftOutAt={leftOutAt}
      failed={failed}
      readWhole={() => readOutput(callId)}
    />
  )
}

/**
 * Passing either limit folds the output: 31 short lines do, and so does a single line of 6001
 * characters.
 */
const MOST_LINES = 30
const MOST_CHARACTERS = 6000

interface OutputProps {
  text: string
  /** Where the text lacks its middle. */
  leftOutAt?: number
  failed: boolean
  /**
   * Called only if `leftOutAt` is set; otherwise `text` is already whole.
   */
  readWhole: () => Promise<string>
}

/** A long output shows how it begins and, at more length, how it ends: that is where errors stand. */
function Output({ text, leftOutAt, failed, readWhole }: OutputProps) {
  const t = useTexts()
  // Undefined until the reader asks for everything. An empty string counts as read, hence the
  // comparison with undefined below.
  const [whole, setWhole] = useState<string>()
  const lines = text.split('\n')
  const fits = leftOutAt === undefined && lines.length <= MOST_LINES && text.length <= MOST_CHARACTERS
  if (fits || whole !== undefined) return <pre data-failed={failed || undefined}>{whole ?? text}</pre>
  // Without a gap both slices are the whole text, since an undefined bound cuts nothing: of 100
  // short lines, 1 to 6 and 89 to 100 are shown. With a gap at 3000, the beginning comes from
  // before it and the end from after it, so neither runs across the gap as if nothing lacked.
  const beginning = text.slice(0, leftOutAt)
  const end = text.slice(leftOutAt)
  return (
    <div className="kvr-step-folded">
      <pre>{beginning.split('\n').slice(0, 6).join('\n').slice(0, 1000)}</pre>
      <Button look="quiet" onClick={async () => setWhole(leftOutAt === undefined ? text : await readWhole())}>
        {t('tool.showAll')}
      </Button>
      <pre data-failed={failed || undefined}>{end.split('\n').slice(-12).join('\n').slice(-2000)}</pre>
    </div>
  )
}

/**
 * The Record type demands an icon for every kind, so a new kind without one fails the type check.
 */
const ICONS: Record<ToolCard['kind'], typeof Wrench> = {
  read: FileText,
  edit: PencilLine,
  search: Search,
  execute: SquareTerminal,
  fetch: Globe,
  other: Wrench,
}

/** For tools that present nothing themselves. */
function kindOf(tool: string): ToolCard['kind'] {
  // The first match wins, anywhere in the name, so the order matters: `write_file` is an edit and
  // `file_search` a search, though both contain `file`, which is why reading is tried last.
  if (/bash|shell|pwsh|terminal|command/i.test(tool)) return 'execute'
  if (/write|edit|patch/i.test(tool)) return 'edit'
  if (/search|grep|glob|find/i.test(tool)) return 'search'
  if (/web|browser|fetch|http/i.test(tool)) return 'fetch'
  return /read|file|document|list/i.test(tool) ? 'read' : 'other'
}

/** Tools of the application have a name in the language of the page; others tell their title themselves. */
function titleOf({ name, card }: ToolNode, purpose: string, t: ReturnType<typeof useTexts>): string {
  const key = `tool.name.${name}`
  // Relies on `t` answering the key itself where it has no text for it.
  const known = t(key)
  // For a tool with a text, the purpose goes before its name. For others the card's title goes
  // before the purpose, and the bare name is the last resort.
  return known === key ? (card?.title ?? (purpose || name)) : purpose || known
}

function placeOf({ path, line }: NonNullable<ToolCard['locations']>[number]): string {
  const shown = legible(path)
  return line === undefined ? shown : `${shown}:${line}`
}
