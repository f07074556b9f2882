import type { ContentPart } from '@kestrove-ai/kvr-session'
import { clsx } from 'clsx'
import Bot from 'lucide-react/icons/bot'
import Brain from 'lucide-react/icons/brain'
import ChevronRight from 'lucide-react/icons/chevron-right'
import { memo, type ReactNode, useState } from 'react'
import { Markdown } from '../markdown/markdown.tsx'
import { useTexts } from '../use-texts.ts'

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

/** What a subagent has found out, or how a background job went. */
export const ReportStep = memo(function ReportStep({
  title,
  content,
}: {
  title: string
  content: readonly ContentPart[]
}) {
  const t = useTexts()
  return (
    <Step icon={<Bot size={15} aria-hidden />} title={t(title)}>
      {() => content.map((part, index) => part.type === 'text' && <Markdown key={index} text={part.text} />)}
    </Step>
  )
})

interface StepProps {
  icon: ReactNode
  title: string
  summary?: string
  status?: ReactNode
  running?: boolean
  /** Made only when the step is open: an agent takes hundreds of steps, with much text in each. */
  children: () => ReactNode
}

export function Step({ icon, title, summary, status, running, children }: StepProps) {
  const [open, setOpen] = useState(false)
  return (
    <details className="kvr-step" open={open} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        {icon}
        <span className={clsx('kvr-step-title', running && 'kvr-working')}>{title}</span>
        {summary && (
          <span className="kvr-step-summary" title={summary}>
            {summary}
          </span>
        )}
        {status}
        <ChevronRight size={14} className="kvr-step-arrow" aria-hidden />
      </summary>
      {open && <div className="kvr-step-body">{children()}</div>}
    </details>
  )
}
