import type { Session, Sessions } from '@kestrove-ai/kvr-api-remotes/client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { type Chat, chatOf } from './chat.ts'
import type { ComposerInputs } from './composer/composer-input.ts'
import type { ConversationService, UiConversation } from './services.ts'
import { wantedWords } from './timeline/found-words.ts'

export function createConversation(sessions: Sessions, inputs: ComposerInputs): ConversationService {
  return {
    input(scope) {
      const known = inputs.at(scope)
      if (known) return known
      const bindings = sessions.list.getSnapshot().ids.map((id) => sessions.binding(id))
      const binding = bindings.find((open) => open?.scope === scope)
      return binding && inputs.of(binding)
    },
    resolveDraftAttachments: (ids) => inputs.attachments.resolve(ids),
    fileUploads: inputs.attachments.uploads,
  }
}

export function createUiConversation(sessions: Sessions): UiConversation {
  const chats = new WeakMap<Session, ExternalStore<Chat>>()
  return {
    find: (sessionId, words) => wantedWords.set({ sessionId, words }),
    binding(sessionId) {
      const session = sessions.binding(sessionId)?.session
      if (!session) return undefined
      const chat = chats.get(session) ?? chatOf(session)
      chats.set(session, chat)
      return { chat }
    },
  }
}
