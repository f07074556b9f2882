import { Spinner, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ContentPart, ToolResult } from '@kestrove-ai/kvr-session'
import { clsx } from 'clsx'
import Bot from 'lucide-react/icons/bot'
import Brain from 'lucide-react/icons/brain'
import ChevronRight from 'lucide-react/icons/chevron-right'
import FileText from 'lucide-react/icons/file-text'
import Globe from 'lucide-react/icons/globe'
import PencilLine from 'lucide-react/icons/pencil-line'
import Search from 'lucide-react/icons/search'
import SquareTerminal from 'lucide-react/icons/square-terminal'
import Wrench from 'lucide-react/icons/wrench'
import { memo, type ReactNode, useState } from 'react'
import { Markdown } from './markdown.tsx'
import { useTexts } from './texts.tsx'
import { describeInput } from './tool-input.ts'

/** What the model thought, folded away. */
export const ReasoningStep = memo(function ReasoningStep({ text, running }: { text: string; running: boolean }) {
  const t = useTexts()
  return (
    <Step
      icon={<Brain size={15} aria-hidden />}
      title={t(running ? 'reasoning.running' : 'reasoning.done')}
      running={running}
    >
      {() => <Markdown text={text} />}
    </Step>
  )
})

/** What a subagent has found out. */
export const ReportStep = memo(function ReportStep({ content }: { content: readonly ContentPart[] }) {
  const t = useTexts()
  return (
    <Step icon={<Bot size={15} aria-hidden />} title={t('subagent.report')}>
      {() => content.map((part, index) => part.type === 'text' && <Markdown key={index} text={part.text} />)}
    </Step>
  )
})

interface ToolStepProps {
  name: string
  input: unknown
  result?: ToolResult
  running: boolean
}

export const ToolStep = memo(function ToolStep({ name, input, result, running }: ToolStepProps) {
  const t = useTexts()
  const { purpose, summary, full } = describeInput(input)
  const Icon = iconOf(name)
  return (
    <Step
      icon={<Icon size={15} aria-hidden />}
      title={purpose || name}
      summary={purpose ? undefined : summary}
      status={running ? <Spinner size={12} /> : result?.failed && <WarningIcon size={14} />}
      statusText={running ? t('tool.running') : result?.failed ? t('tool.failed') : ''}
    >
      {() => (
        <>
          {full && <pre>{full}</pre>}
          {result && <pre data-failed={result.failed || undefined}>{result.text || t('tool.noOutput')}</pre>}
        </>
      )}
    </Step>
  )
})

interface StepProps {
  icon: ReactNode
  title: string
  summary?: string
  status?: ReactNode
  statusText?: string
  running?: boolean
  /** Made only when the step is open: an agent takes hundreds of steps, with much text in each. */
  children: () => ReactNode
}

function Step({ icon, title, summary, status, statusText, running, children }: StepProps) {
  const [open, setOpen] = useState(false)
  return (
    <details className="kvr-step" open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        {icon}
        <span className={clsx('kvr-step-title', running && 'kvr-working')}>{title}</span>
        {summary && <span className="kvr-step-summary">{summary}</span>}
        {status}
        {statusText && <span className="kvr-hidden">{statusText}</span>}
        <ChevronRight size={14} className="kvr-step-arrow" aria-hidden />
      </summary>
      {open && <div className="kvr-step-body">{children()}</div>}
    </details>
  )
}

function iconOf(tool: string): typeof Wrench {
  if (/bash|shell|pwsh|terminal|command/i.test(tool)) return SquareTerminal
  if (/write|edit|patch/i.test(tool)) return PencilLine
  if (/search|grep|glob|find/i.test(tool)) return Search
  if (/web|browser|fetch|http/i.test(tool)) return Globe
  if (/read|file|document|list/i.test(tool)) return FileText
  return Wrench
}
