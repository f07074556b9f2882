import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { InputReference, InputSpan } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import type { FileDragActions } from '@kestrove-ai/kvr-client-ui-primitives'
import type { Chat } from './chat.ts'
import type { DraftAttachment, UploadRecord } from './composer/draft-attachments.ts'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    conversation: ConversationService
    uiConversation: UiConversation
    fileDrag: FileDrag
  }
}

/** The service `conversation`: what is being written. */
export interface ConversationService {
  /** The composer of the conversation that this scope belongs to; nothing when that is not open. */
  input(scope: PageContext): ConversationInput | undefined
  /** Those of the attachments that are still part of a draft. */
  resolveDraftAttachments(ids: readonly string[]): DraftAttachment[]
  /** By the id of the attachment. */
  readonly fileUploads: ExternalStore<ReadonlyMap<string, UploadRecord>>
}

/** The composer of one conversation, whether it is shown or not. */
export interface ConversationInput {
  readonly state: ExternalStore<InputState>
  /** Puts a reference in the place of the span; answers false when the text has changed since, or is being sent. */
  insertReference(reference: InputReference, span: InputSpan): boolean
  /** Tells the user something beside the text. */
  notify(kind: 'info' | 'error', text: string): void
  /** Writes a text for the user to go on with. A message on its way refuses that. */
  requestDraftInitialization(options: DraftOptions): 'initialized' | 'kept' | 'blocked'
}

export interface DraftOptions {
  prompt?: string
  whenDraftExists?: 'replace' | 'keep'
  /** Stands for "replace" where nothing is said about an existing draft. */
  clearPreviousDraft?: boolean
}

export interface InputState {
  phase: 'editing' | 'sending'
  /** The text, with each reference in words. */
  draft: string
  /** Rises with every change of the text. */
  draftRev: number
  /** The references in their order; `length` is that of their words. */
  occurrences: readonly { source: string; ref: string; length: number }[]
  /** A command at the beginning that waits for the rest of the text. Ours run when picked: there is none. */
  claim: { token: string } | null
  attachmentIds: readonly string[]
}

/** The service `uiConversation`: what the page shows of open conversations. */
export interface UiConversation {
  binding(sessionId: string): { readonly chat: ExternalStore<Chat> } | undefined
  /** The conversation, once it is shown, begins where this was said first. */
  find(sessionId: string, words: string): void
}

/** The service `fileDrag`: files that are dragged from one place of the page to another. */
export interface FileDrag {
  readonly actions: FileDragActions
  /** The file of a drag that began on the page. */
  read(data: DataTransfer): File | undefined
}
