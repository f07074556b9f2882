/*
 * Shows the conversation held by the main view, or a way to begin one when there is none. The
 * panel looks the session up in the shared list, resolves its binding and mounts a view keyed by
 * session id, so local state never passes from one conversation to another. That view reads two
 * stores, the chat for the timeline and the session for its status, and builds one set of actions
 * that the timeline and the composer share. The composer's input also receives failure notices and
 * messages that are taken back for editing.
 */
import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding, SessionList, WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { Connection } from '@kestrove-ai/kvr-client-connection/client'
import { type ExternalStore, useStore } from '@kestrove-ai/kvr-client-store'
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { Button, Spinner, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog, ModelChoice, UserMessage } from '@kestrove-ai/kvr-session'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { type AllowanceActions, Allowances } from './cards/allowances.tsx'
import { isReport, isWritten } from './chat.ts'
import { ModelMenu, WorkspaceChoice } from './composer/choices.tsx'
import { Composer } from './composer/composer.tsx'
import type { ComposerInputs } from './composer/composer-input.ts'
import { WaitingMessage } from './composer/waiting-message.tsx'
import type { UiConversation } from './services.ts'
import type { Texts as KnownTexts } from './texts/en.ts'
import { wantedWords } from './timeline/found-words.ts'
import { Timeline } from './timeline/lazy-timeline.tsx'
import type { TimelineHandle } from './timeline/timeline.tsx'
import type { TurnActions } from './timeline/turn.tsx'
import { Sources } from './timeline/user-message.tsx'
import { Texts } from './use-texts.ts'

export interface PanelServices {
  binding: (sessionId: string) => SessionBinding | undefined
  shown: UiConversation
  inputs: ComposerInputs
  /** Shows a new conversation; the one under way stays in the list. */
  startSession: (workspaceId?: string) => void
  selectModel: (choice: ModelChoice) => void
  openSettings: () => void
  openOutput: (sessionId: string, path: string) => Promise<unknown>
  allowances: AllowanceActions
}

/**
 * Each entry reaches the components as a hook named after it: models is read with useModels().
 */
export interface PanelHooks {
  workspaces: ExternalStore<WorkspacesState>
  models: ExternalStore<ModelCatalog | null>
  connection: Connection['state']
  inputSources: ExternalStore<readonly InputSource[]>
  /** Whether the user can choose another workspace. */
  workspacePicker: ExternalStore<boolean>
}

type PanelProps = SlotProps<KnownTexts> & PanelServices & HooksOf<PanelHooks>

/** The same function each time, so that a list of thousands is looked through once for each change. */
const inMainView = ({ ids, byId }: SessionList) => ids.find((id) => byId[id]?.retainedBy.mainView)

/** The conversation that the main view shows. */
export function ConversationPanel(props: PanelProps) {
  const { t, useSessions, useWorkspaces, binding, startSession, renderSlot } = props
  // An empty list counts only once it is ready, so the choice of a workspace does not appear while
  // the list is still loading.
  const isHomeless = useWorkspaces(({ phase, items }) => phase === 'ready' && !items.length)
  const current = useSessions(inMainView)
  // Undefined also when the list names a session that has no binding; the panel then shows the
  // same buttons as without a session.
  const open = current === undefined ? undefined : binding(current)
  const sources = props.useInputSources()
  const home = useSessions(({ byId }) => byId[current ?? '']?.workspaceId)
  // The workspace of the conversation last shown. It stays undefined until there has been one, so
  // an empty start of the panel does not start a session by itself.
  const left = useRef<{ home?: string }>(undefined)
  const [isNext, setNext] = useState(false)
  // When current goes from a session to undefined, a new one is started in the remembered
  // workspace and isNext becomes true. The next session therefore mounts with isNext true, and
  // only afterwards does this effect set it back to false. The effect also runs for a new
  // startSession, so that function has to keep its identity while no session is current, or
  // another session would be started.
  useEffect(() => {
    if (current !== undefined) left.current = { home }
    // It was archived or deleted: its reader goes on where he was.
    else if (left.current) startSession(left.current.home)
    setNext(current === undefined)
  }, [current, home, startSession])
  return (
    <Texts value={t}>
      {open ? (
        <Sources value={sources}>
          <Conversation key={open.sessionId} {...props} open={open} isNext={isNext} />
        </Sources>
      ) : (
        <div className="kvr-conversation-none">
          {isHomeless ? (
            <WorkspaceChoice workspace={undefined} renderSlot={renderSlot} startSession={startSession} />
          ) : (
            <Button onClick={() => startSession()}>{t('new')}</Button>
          )}
        </div>
      )}
    </Texts>
  )
}

interface ConversationProps extends PanelProps {
  open: SessionBinding
  /** It has come by itself, after the one before was put away. */
  isNext: boolean
}

function Conversation({ open, isNext, ...props }: ConversationProps) {
  const { t, useSessions, renderSlot, openSettings, openOutput, shown, inputs } = props
  const { sessionId, session } = open
  // The chat store must exist for any session that has a binding here; nothing handles its
  // absence.
  const chat = useStore(useMemo(() => shown.binding(open.sessionId)!.chat, [shown, open]))
  const { phase, problem, running, working, queued } = useStore(session, selectStatus)
  const { title, isNew } = useSessions(({ byId: { [sessionId]: row } }) => ({
    title: row?.displayTitle,
    isNew: Boolean(row?.blank),
  }))
  // Any state other than 'disconnected' counts as reachable.
  const reachable = props.useConnection() !== 'disconnected'
  const sources = props.useInputSources()
  const timeline = useRef<TimelineHandle>(null)
  // The wanted words are one store for all conversations, so they are passed on only where the
  // session id matches.
  const looked = useStore(wantedWords)
  const wanted = looked?.sessionId === sessionId ? looked.words : undefined
  // The initialiser of a state serves to call begin during the first render, before the input is
  // fetched below. A later change of isNew has no effect.
  useState(() => isNew && inputs.begin(sessionId))
  const input = useMemo(() => inputs.of(open), [inputs, open])

  // Memoised so that the callbacks keep their identity while an answer streams and this component
  // renders again.
  const { send, stop, takeBack, actions } = useMemo(() => {
    // For callers that do not wait: a rejection becomes an error notice at the input instead of
    // going unhandled.
    const attempt = (work: Promise<unknown>) =>
      void work.catch((error: Error) => {
        input.notify('error', error.message)
      })
    // The timeline follows only after the prompt has gone through. In a blank conversation no
    // timeline is mounted yet, hence the optional call. The composer gets this function unwrapped,
    // so a failure reaches it as a rejected promise.
    const send = async (text: string, attachmentIds: string[] = [], attachedPaths: string[] = []) => {
      accept(await session.prompt({ text, attachmentIds, attachedPaths }))
      timeline.current?.follow()
    }
    // Answer and readOutput hand their promise to the caller, who has to deal with a failure;
    // send, resume and openOutput report theirs through attempt.
    const actions: TurnActions = {
      send: (text) => attempt(send(text)),
      resume: () => attempt(session.resume().then(accept)),
      answer: (requestId, answer) => session.answer(requestId, answer).then(accept),
      openSettings,
      readOutput: async (callId) => accept(await session.toolOutput(callId)),
      openOutput: (path) => attempt(openOutput(sessionId, path)),
      answerActions: (messageId) => renderSlot('conversation.chat.assistant-actions', { messageId }, { sessionId }),
    }
    return {
      send,
      actions,
      stop: () => attempt(session.stop().then(accept)),
      /** A message that the agent has taken meanwhile is in the conversation, and stays there. */
      takeBack: (message: UserMessage, isEdited: boolean) =>
        attempt(
          session.takeBack(message.id).then((answer) => {
            // Only a message that was really withdrawn goes back into the input; otherwise its
            // text would be there and in the conversation too.
            if (accept(answer) && isEdited) input.takeUp(message)
          }),
        ),
    }
  }, [session, input, openSettings, openOutput, renderSlot, sessionId])

  // Reports are not listed as waiting, yet they still count in queued, so a conversation with
  // nothing but a queued report is not blank.
  const questions = queued.filter((message) => !isReport(message))
  // The newest waiting message of the user: of user A, task B, user C it is C, and without C it is
  // A.
  const waiting = questions.findLast(isOfUser)
  // The latest turn may hold nothing written, so the search goes back to the last turn that does
  // and takes the last such node in it.
  const findSent = () => {
    const turn = chat.order.findLast((id) => chat.turns[id]!.nodes.some(isWritten))
    return turn === undefined ? undefined : chat.turns[turn]!.nodes.findLast(isWritten)
  }
  const blank = phase === 'ready' && !chat.order.length && !queued.length
  const lastSent = phase === 'ready' ? (waiting ?? findSent()) : undefined
  // An effect event sees the current message and input, while the effect itself depends on the id
  // alone and does not run again for a new object of the same message.
  const forgetSent = useEffectEvent(() => lastSent && input.forget(lastSent))
  // On a slow machine it may arrive later than the conversation's first events.
  useEffect(() => void forgetSent(), [lastSent?.id])

  // This return has to stay below all hooks, because the phase can change between renders and
  // React needs the same hooks each time.
  if (phase === 'unavailable')
    return (
      <p className="kvr-conversation-none" role="alert">
        <WarningIcon />
        {problem && t(problem)}
      </p>
    )
  // A waiting message is withdrawn from the queue before it is edited; one already sent stays in
  // the conversation, and the input merely takes it up.
  const takeUpLast = () => {
    const sent = findSent()
    if (waiting) takeBack(waiting, true)
    else if (sent) input.takeUp(sent)
  }
  return (
    <div className="kvr-conversation" data-conversation-content data-blank={blank || undefined}>
      {blank ? (
        <h1 className="kvr-conversation-welcome">{t('welcome')}</h1>
      ) : (
        <h1 className="kvr-conversation-title">{title}</h1>
      )}
      {phase === 'ready' && !blank && (
        <Timeline chat={chat} actions={actions} handle={timeline} wanted={wanted}>
          {questions.map((message, index) => (
            <WaitingMessage
              key={message.id}
              message={message}
              isBehindQuestion={chat.requests.length > 0}
              edit={isOfUser(message) ? () => takeBack(message, true) : undefined}
              remove={() => takeBack(message, false)}
              // What waits goes on together, the oldest first.
              send={running || index > 0 ? undefined : actions.resume}
            />
          ))}
          <Allowances sessionId={sessionId} {...props.allowances} />
        </Timeline>
      )}
      <Composer
        session={open}
        input={input}
        leavesFocus={isNext}
        running={running}
        working={working}
        reachable={reachable}
        send={send}
        stop={stop}
        takeUpLast={takeUpLast}
        sources={sources}
        renderSlot={(name, owner) => renderSlot(name, owner, { sessionId })}
        dock={<Notice {...props} reachable={reachable} />}
      >
        {blank && <Choices {...props} sessionId={sessionId} />}
      </Composer>
    </div>
  )
}

/** The message of a task is not the user's to edit: without it the task's run would fail. */
function isOfUser({ source }: UserMessage): boolean {
  return source.kind === 'user'
}

function selectStatus({
  phase,
  problem,
  running,
  working,
  queued,
}: ReturnType<SessionBinding['session']['getSnapshot']>) {
  return { phase, problem, running, working, queued }
}

/** Says why no answer can come, and what to do about it. */
function Notice({ t, useModels, reachable, openSettings }: PanelProps & { reachable: boolean }) {
  // A catalog that is still null gives false, so no missing model is reported before the models
  // are known.
  const modelMissing = useModels((models) => Boolean(models?.hint))
  // A lost connection goes first: only one notice is shown at a time.
  if (!reachable)
    return (
      <div className="kvr-composer-notice" role="status">
        {t('disconnected')}
        <Spinner />
      </div>
    )
  if (!modelMissing) return null
  return (
    <div className="kvr-composer-notice" role="status">
      {t('model.missing')}
      <Button look="primary" onClick={openSettings}>
        {t('model.settings')}
      </Button>
    </div>
  )
}

/** What can be settled only before the first message. */
function Choices(props: PanelProps & { sessionId: string }) {
  const { sessionId, useSessions, useWorkspaces, useWorkspacePicker, useModels, renderSlot, startSession } = props
  const workspaceId = useSessions(({ byId }) => byId[sessionId]?.workspaceId)
  const workspace = useWorkspaces(({ items }) => items.find((item) => item.workspaceId === workspaceId))
  const pickable = useWorkspacePicker()
  const models = useModels()
  // Counted across providers: two with one model each make 2 and show the menu, a single model
  // does not.
  const several = models && models.providers.flatMap((provider) => provider.models).length > 1
  return (
    <>
      {pickable && <WorkspaceChoice workspace={workspace} renderSlot={renderSlot} startSession={startSession} />}
      {several && <ModelMenu catalog={models} select={props.selectModel} />}
    </>
  )
}
