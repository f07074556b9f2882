/*
 * Keeps one draft record for each watched conversation and collects the attachment ids that its
 * composer has held. A new id retains the session at once, while letting go is left to a pass in a
 * microtask, which weighs the ids against the other composers and against what the conversation
 * service still resolves. Changes of the list, the composers and the uploads all lead to that
 * pass.
 */
import type { SessionBinding, SessionReference, Sessions } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type { ConversationInput, ConversationService } from '@kestrove-ai/kvr-client-ui-conversation/client'

export function installComposerAttachmentDrafts(ctx: PageContext): void {
  ctx.effect(
    () => retainComposerAttachmentDrafts(ctx.sessions, ctx.conversation),
    'desktop: retain composer attachment drafts',
  )
}

interface Draft {
  binding: SessionBinding
  input: ConversationInput
  /** What the composer held once and may still be on its way to the host. */
  attachmentIds: Set<string>
  reference?: SessionReference
  unsubscribe: () => void
}

/** Keeps a conversation open as long as its next message carries something, wherever the user looks meanwhile. */
export function retainComposerAttachmentDrafts(
  sessions: Pick<Sessions, 'list' | 'binding' | 'retain'>,
  conversation: ConversationService,
): () => void {
  const drafts = new Map<string, Draft>()
  let isScanning = false
  let isScheduled = false
  let isDisposed = false

  // The same id can come with another binding later, so the binding itself is compared.
  const isCurrent = ({ binding }: Draft) =>
    sessions.binding(binding.sessionId) === binding && !binding.session.getSnapshot().removed

  function scan(): void {
    // To retain a session changes the list.
    if (isScanning) return
    isScanning = true
    for (const id of sessions.list.getSnapshot().ids) {
      const binding = sessions.binding(id)
      if (binding && drafts.get(id)?.binding !== binding && !binding.session.getSnapshot().removed) watch(binding)
    }
    isScanning = false
    schedule()
  }

  function watch(binding: SessionBinding): void {
    const input = conversation.input(binding.scope)
    if (!input) return
    // A new binding under the same id takes over. The old draft has to let go first, or its
    // subscription and its hold would be left without an owner.
    const earlier = drafts.get(binding.sessionId)
    if (earlier) forget(earlier)
    const draft: Draft = { binding, input, attachmentIds: new Set(), unsubscribe: input.state.subscribe(take) }
    drafts.set(binding.sessionId, draft)
    take()

    function take(): void {
      for (const id of input!.state.getSnapshot().attachmentIds) draft.attachmentIds.add(id)
      if (!isDisposed && draft.attachmentIds.size && isCurrent(draft)) retain(draft)
      schedule()
    }
  }

  function retain(draft: Draft): void {
    if (draft.reference) return
    draft.reference = sessions.retain(draft.binding.sessionId, { source: 'desktopAttachmentDraft' })
    // The hold stays even if loading fails; without a handler the failure would surface as an
    // unhandled rejection.
    draft.reference.ready.catch(() => undefined)
  }

  function release(draft: Draft): void {
    const { reference } = draft
    // Cleared before the call, so that a change set off by the release finds nothing to release
    // twice.
    draft.reference = undefined
    reference?.release()
  }

  function forget(draft: Draft): void {
    drafts.delete(draft.binding.sessionId)
    draft.unsubscribe()
    release(draft)
  }

  function schedule(): void {
    if (isScheduled) return
    isScheduled = true
    // Several changes in one turn share a single pass, which sees the state they leave behind.
    queueMicrotask(() => {
      isScheduled = false
      if (!isDisposed) reconcile()
    })
  }

  function reconcile(): void {
    for (const draft of [...drafts.values()]) if (!isCurrent(draft)) forget(draft)
    // If two composers show the same id, the draft later in the map owns it.
    const owners = new Map<string, Draft>()
    for (const draft of drafts.values())
      for (const id of draft.input.state.getSnapshot().attachmentIds) owners.set(id, draft)
    for (const draft of drafts.values()) {
      // One that was removed may still be on its way; one that another composer has is no longer ours.
      const ours = [...draft.attachmentIds].filter((id) => (owners.get(id) ?? draft) === draft)
      // Ids that no longer resolve drop out. If 'one' is gone and 'two' resolves, the session
      // stays held; when neither does, it is released.
      draft.attachmentIds = new Set(conversation.resolveDraftAttachments(ours).map(({ id }) => id))
      if (draft.attachmentIds.size) retain(draft)
      else release(draft)
    }
  }

  const stopList = sessions.list.subscribe(scan)
  const stopUploads = conversation.fileUploads.subscribe(schedule)
  scan()
  return () => {
    // Set first, so that a pass already queued does nothing and no composer change retains again.
    isDisposed = true
    stopList()
    stopUploads()
    for (const draft of [...drafts.values()]) forget(draft)
  }
}
