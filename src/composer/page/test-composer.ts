/*
 * Builds an in-memory conversation input over one snapshot store, starting from a given text.
 * References go in only at the end of the draft and only for the current revision, and notices
 * pile up as plain strings. The returned functions work on that same store, so a state set through
 * change decides whether the next reference is taken.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { ConversationInput, InputState } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { InputReference } from '@kestrove-ai/kvr-client-ui-input-trigger/client'

/** A composer whose references stand in its text in words. */
export function testComposer(text = '') {
  const state = createSnapshotStore<InputState>({
    phase: 'editing',
    draft: text,
    draftRev: 0,
    occurrences: [],
    claim: null,
    attachmentIds: [],
  })
  const notices: string[] = []
  const change = (part: Partial<InputState>) => state.set({ ...state.getSnapshot(), ...part })
  const insertReference = ({ source, ref, clipboardText }: InputReference, span: { end: number; draftRev: number }) => {
    const { draft, draftRev, occurrences } = state.getSnapshot()
    const end = draft.length - occurrences.reduce((sum, { length }) => sum + length - 1, 0)
    if (span.draftRev !== draftRev || span.end !== end) return false
    change({
      draft: draft + clipboardText,
      draftRev: draftRev + 1,
      occurrences: [...occurrences, { source, ref, length: clipboardText.length }],
    })
    return true
  }
  const input: ConversationInput = {
    state,
    insertReference,
    notify: (kind, notice) => void notices.push(`${kind}: ${notice}`),
    requestDraftInitialization: () => 'kept',
  }
  return { input, notices, change, draft: () => state.getSnapshot().draft }
}
