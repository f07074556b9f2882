import { legibleProse } from '@kestrove-ai/kvr-api-remotes'
import { Button, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import { memo, type ReactNode } from 'react'
import type { AnswerRequest } from '../cards/request-cards.tsx'
import { type ChatNode, type ChatTurn, isWritten } from '../chat.ts'
import { CopyButton } from '../markdown/copy-button.tsx'
import { Markdown } from '../markdown/markdown.tsx'
import { useTexts } from '../use-texts.ts'
import { answerMarkup } from './copy-selection.ts'
import { Elapsed } from './elapsed.tsx'
import { Guard } from './guard.tsx'
import { Outputs } from './outputs.tsx'
import { ReasoningStep, ReportStep } from './steps.tsx'
import { Stretch } from './stretch.tsx'
import { heightOfNodes, textOf } from './timeline-pages.ts'
import { ToolStep } from './tool-step.tsx'
import { UserMessageView } from './user-message.tsx'

export interface TurnActions {
  /** Sends a message as if it had been typed. */
  send: (text: string) => void
  /** Takes up a turn that failed or was stopped. */
  resume: () => void
  answer: AnswerRequest
  openSettings: () => void
  /** Answers the whole text of a tool's result. */
  readOutput: (callId: string) => Promise<string>
  /** Opens a file that the agent has made. */
  openOutput: (path: string) => void
  /** What others add below an answer. */
  answerActions: (messageId: string) => ReactNode
}

const MOST_SPOKEN = 80

/** An agent can take thousands of steps in one turn. So many are drawn, compared and laid out together. */
const PART_NODES = 40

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
  const answer = turn.nodes.filter((node) => node.kind === 'text')
  return (
    <article className="kvr-turn" aria-label={questionOf(turn.nodes) || undefined} data-last={last || undefined}>
      {partsOf(turn.nodes).map((nodes, index, parts) => (
        <Part
          key={index}
          nodes={nodes}
          atOnce={index >= parts.length - 2}
          running={!turn.end}
          last={last}
          actions={actions}
        />
      ))}
      {!turn.end && last && <Working nodes={turn.nodes} heardAt={turn.heardAt} />}
      {turn.end === 'aborted' && (
        <p className="kvr-turn-note">
          {t('turn.stopped')}
          {last && (
            <Button look="quiet" onClick={actions.resume}>
              {t('turn.continue')}
            </Button>
          )}
        </p>
      )}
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
          <CopyButton
            text={answer.map(({ text }) => text).join('\n\n')}
            markup={(button) => answerMarkup(button.closest('.kvr-turn')!)}
          />
          {actions.answerActions(answer.at(-1)!.messageId)}
        </div>
      )}
    </article>
  )
})

/** Whoever goes from answer to answer by ear hears what each is about. */
function questionOf(nodes: readonly ChatNode[]): string {
  const words = nodes.find(isWritten)?.content.map((part) => (part.type === 'text' ? part.text : '')) ?? []
  return legibleProse(words.join(' ').trim().slice(0, MOST_SPOKEN))
}

function partsOf(nodes: readonly ChatNode[]): ChatNode[][] {
  const parts: ChatNode[][] = []
  for (const node of nodes) {
    const length = parts.at(-1)?.length ?? Number.POSITIVE_INFINITY
    // Steps that follow each other stand closer, and a cut between two of them would show.
    if (length >= (node.kind === 'text' ? PART_NODES : 2 * PART_NODES)) parts.push([])
    parts.at(-1)!.push(node)
  }
  return parts
}

interface PartProps extends Omit<NodeProps, 'node'> {
  nodes: readonly ChatNode[]
  atOnce: boolean
}

const Part = memo(
  ({ nodes, atOnce, last, ...props }: PartProps) => (
    <Stretch className="kvr-turn-part" atOnce={atOnce} height={heightOfNodes(nodes)} text={() => textOf(nodes)}>
      {() =>
        nodes.map((node) => (
          <Guard key={node.id} source={sourceOf(node)}>
            <Node {...props} node={node} last={last && node.kind === 'turn-error'} />
          </Guard>
        ))
      }
    </Stretch>
  ),
  ({ nodes, ...before }, { nodes: next, ...after }) =>
    nodes.length === next.length &&
    nodes.every((node, index) => node === next[index]) &&
    Object.entries(before).every(([name, value]) => value === after[name as keyof typeof after]),
)

/** What stands for a node that can't be drawn, such as a call whose card is not what it should be. */
function sourceOf(node: ChatNode): string {
  if (node.kind === 'tool-call') return node.name
  return 'text' in node ? node.text : ''
}

interface NodeProps {
  node: ChatNode
  running: boolean
  /** Whether something can still be done about it. */
  last: boolean
  actions: TurnActions
}

const Node = memo(function Node({ node, running, last, actions }: NodeProps) {
  const t = useTexts()
  switch (node.kind) {
    case 'user-message':
      return node.report ? (
        <ReportStep title={node.report} content={node.content} />
      ) : (
        <UserMessageView content={node.content} />
      )
    case 'text':
      return <Markdown text={node.text} />
    case 'reasoning':
      return <ReasoningStep text={node.text} running={node.open} />
    case 'tool-call':
      return <ToolStep call={node} running={running} readOutput={actions.readOutput} />
    case 'shortened':
    case 'unseen':
    case 'toolless':
      return <p className="kvr-turn-note">{t(`turn.${node.kind}`)}</p>
    case 'turn-error':
      return (
        <div className="kvr-turn-error" role="alert">
          <WarningIcon />
          <p>{t(node.message)}</p>
          {last && (
            <div>
              <Button onClick={actions.resume}>{t('turn.retry')}</Button>
              {node.isOfModel !== false && (
                <Button look="quiet" onClick={actions.openSettings}>
                  {t('model.settings')}
                </Button>
              )}
            </div>
          )}
        </div>
      )
  }
})

/** So long a model may take to begin. After that its user wants to know that time passes. */
const SILENCE_SECONDS = 10

/** Shown until there is something else to see, and again when that stands still for long. */
function Working({ nodes, heardAt }: Pick<ChatTurn, 'nodes' | 'heardAt'>) {
  const t = useTexts()
  const last = nodes.at(-1)
  const isTool = last?.kind === 'tool-call' && !last.result
  if (isTool || (last?.kind === 'reasoning' && last.open)) return null
  const words = last?.kind === 'text' ? last.text.length : undefined
  return (
    <p key={words} className="kvr-working" data-late={words} role={words ? undefined : 'status'}>
      {t('turn.working')}
      {words === undefined && <Elapsed since={heardAt} from={SILENCE_SECONDS} />}
    </p>
  )
}
