import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { ConversationUpdate, PromptInput, UserAnswer } from '@kestrove-ai/kvr-session'
import type { Conversation } from './conversation.ts'
import { follow, LOADING } from './conversation.ts'
import { hearRemote, hostRemote } from './host-remotes.ts'
import type { RemoteAnswer } from './index.ts'
import type { Sentence } from './sentences.ts'
import { settled } from './settled.ts'

export interface SessionState extends Conversation {
  /** The session no longer exists. */
  removed: boolean
}

/** One conversation. It is read from the host once somebody subscribes. */
export interface Session extends ExternalStore<SessionState> {
  rename(title: string): Promise<RemoteAnswer<void>>
  /** Queues a message for the agent's next turn. */
  prompt(input: PromptInput): Promise<RemoteAnswer<{ messageId: string }>>
  stop(): Promise<RemoteAnswer<void>>
  /** Goes on after a stop or a failure. */
  resume(): Promise<RemoteAnswer<void>>
  /** Takes back one of the messages that wait; answers whether it still waited. */
  takeBack(messageId: string): Promise<RemoteAnswer<boolean>>
  /** The whole text that a call of a tool has answered. */
  toolOutput(callId: string): Promise<RemoteAnswer<string>>
  /** Decides one of the `requests`. */
  answer(requestId: string, answer: UserAnswer): Promise<RemoteAnswer<void>>
}

export interface SessionBinding {
  readonly sessionId: string
  readonly session: Session
  /** Events of this conversation only. */
  readonly scope: PageContext
}

export interface OpenSession extends SessionBinding {
  ready(): Promise<void>
  markRemoved(): void
  close(): void
}

export function openSession(ctx: PageContext, sessionId: string): OpenSession {
  const remote = hostRemote(ctx, 'sessions')
  const state = createSnapshotStore<SessionState>({ ...LOADING, removed: false })
  const scope = ctx.isolate(`session ${sessionId}`)
  let unwatch: (() => void) | undefined
  let closed = false

  function watch(): void {
    if (unwatch || closed) return
    unwatch = hearRemote<ConversationUpdate>(
      ctx,
      { name: 'sessions', stream: 'conversation', args: [sessionId] },
      (update) => {
        const { removed } = state.getSnapshot()
        state.set({ ...follow(state.getSnapshot(), update), removed })
      },
    )
  }

  return {
    sessionId,
    scope,
    async ready() {
      watch()
      const { phase, problem } = await settled(state, ({ phase, removed }) => phase !== 'loading' || removed)
      if (phase !== 'ready') throw new Error(problem ?? ('This conversation no longer exists.' satisfies Sentence))
    },
    session: {
      getSnapshot: state.getSnapshot,
      subscribe(listener) {
        watch()
        return state.subscribe(listener)
      },
      rename: (title) => remote.rename(sessionId, title),
      prompt: (input) => remote.prompt(sessionId, input),
      stop: () => remote.stop(sessionId),
      resume: () => remote.resume(sessionId),
      takeBack: (messageId) => remote.takeBack(sessionId, messageId),
      toolOutput: (callId) => remote.toolOutput(sessionId, callId),
      answer: (requestId, answer) => remote.answer(sessionId, requestId, answer),
    },
    markRemoved: () => state.set({ ...state.getSnapshot(), removed: true }),
    close() {
      closed = true
      const current = state.getSnapshot()
      // Nothing more comes, so nobody may wait for it.
      if (current.phase === 'loading') state.set({ ...current, phase: 'unavailable', problem: 'It was closed.' })
      unwatch?.()
      void scope.fiber.dispose()
    },
  }
}
