/*
 * Draws one turn of the chat: its nodes in their order, each behind its own guard, then what the
 * state of the turn calls for. An unset `turn.end` means that the agent is still at work; once it
 * is set, outputs and the actions below the answer may appear. Whatever carries the conversation
 * on, such as retrying or continuing, is offered in the last turn only. The components hold no
 * state of their own and report clicks through `actions`.
 */
import { Button, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import { memo, type ReactNode } from 'react'
import type { ChatNode, ChatTurn } from './chat.ts'
import { CopyButton } from './copy-button.tsx'
import { Guard } from './guard.tsx'
import { Markdown } from './markdown.tsx'
import { Outputs } from './outputs.tsx'
import { Question } from './question.tsx'
import type { AnswerRequest } from './requests.tsx'
import { ReasoningStep, ReportStep } from './steps.tsx'
import { useTexts } from './texts.tsx'
import { ToolStep } from './tool-step.tsx'

/**
 * Handed to the memoized components as one object, so a new object on each render would redraw
 * every node.
 */
export interface TurnActions {
  /** Sends a message as if it had been typed. */
  send: (text: string) => void
  /** Takes up a turn that failed. */
  resume: () => void
  answer: AnswerRequest
  openSettings: () => void
  /** Opens a file that the agent has made. */
  openOutput: (path: string) => void
  /** What others add below an answer. */
  answerActions: (messageId: string) => ReactNode
}

/** One question and everything that the agent did about it. */
export const Turn = memo(function Turn({
  turn,
  last,
  actions,
}: {
  turn: ChatTurn
  last: boolean
  actions: TurnActions
}) {
  const t = useTexts()
  // An answer can come in several text nodes, with tool calls between them. Copying joins them
  // with blank lines, while the added actions get the message id of the last one.
  const answer = turn.nodes.filter((node) => node.kind === 'text')
  return (
    <section className="kvr-turn" data-last={last || undefined}>
      {turn.nodes.map((node) => (
        <Guard key={node.id} source={sourceOf(node)}>
          <Node
            node={node}
            running={!turn.end}
            turn={node.kind === 'turn-error' && last ? turn : undefined}
            actions={actions}
          />
        </Guard>
      ))}
      {!turn.end && last && <Working nodes={turn.nodes} />}
      {turn.end === 'aborted' && <p className="kvr-turn-note">{t('turn.stopped')}</p>}
      {turn.end === 'max-tokens' && (
        <p className="kvr-turn-note">
          {t('turn.cutOff')}
          {last && (
            <Button look="quiet" onClick={() => actions.send(t('turn.continueMessage'))}>
              {t('turn.continue')}
            </Button>
          )}
        </p>
      )}
      {turn.end && <Outputs nodes={turn.nodes} open={actions.openOutput} />}
      {turn.end && answer.length > 0 && (
        <div className="kvr-turn-actions">
          <CopyButton text={answer.map(({ text }) => text).join('\n\n')} />
          {actions.answerActions(answer.at(-1)!.messageId)}
        </div>
      )}
    </section>
  )
})

/** What stands for a node that can't be drawn, such as a call whose card is not what it should be. */
function sourceOf(node: ChatNode): string {
  // The name is enough to tell which call it was. A node without a `text` yields an empty string.
  if (node.kind === 'tool-call') return node.name
  return 'text' in node ? node.text : ''
}

interface NodeProps {
  node: ChatNode
  /**
   * This is about the whole turn. Reasoning goes by its own `open` instead, as it can be over
   * while the turn runs on.
   */
  running: boolean
  /** Given where something can still be done about it. */
  turn?: ChatTurn
  actions: TurnActions
}

/**
 * Nodes whose props stay the same are not drawn again while the turn grows. That is why `turn` is
 * passed only to an error in the last turn: given to all, each new turn object would redraw them
 * all.
 */
const Node = memo(function Node({ node, running, turn, actions }: NodeProps) {
  const t = useTexts()
  switch (node.kind) {
    case 'user-message':
      // A message with a `report` is shown as a step under that title, not as a question of the
      // user.
      return node.report ? (
        <ReportStep title={node.report} content={node.content} />
      ) : (
        <Question content={node.content} />
      )
    case 'text':
      return <Markdown text={node.text} />
    case 'reasoning':
      return <ReasoningStep text={node.text} running={node.open} />
    case 'tool-call':
      return <ToolStep call={node} running={running} />
    case 'shortened':
      return <p className="kvr-turn-note">{t('turn.shortened')}</p>
    case 'turn-error':
      // In an earlier turn `turn` is missing, and the message stands without buttons.
      return (
        <div className="kvr-turn-error" role="alert">
          <WarningIcon />
          <p>{node.message}</p>
          {turn && (
            <div>
              <Button onClick={actions.resume}>{t('turn.retry')}</Button>
              <Button look="quiet" onClick={actions.openSettings}>
                {t('model.settings')}
              </Button>
            </div>
          )}
        </div>
      )
  }
})

/** Shown until there is something else to see. */
function Working({ nodes }: { nodes: readonly ChatNode[] }) {
  const t = useTexts()
  const last = nodes.at(-1)
  // Text and open reasoning show progress themselves, and so does a tool call without a result.
  // The note therefore appears for an empty turn, after closed reasoning and between a finished
  // call and what comes next.
  const visible = last?.kind === 'text' || (last?.kind === 'reasoning' && last.open)
  const waiting = last?.kind === 'tool-call' && !last.result
  if (visible || waiting) return null
  return (
    <p className="kvr-working" role="status">
      {t('turn.working')}
    </p>
  )
}
