import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'

/** What is written but not sent, by conversation. It outlives the page. */
const drafts = createSnapshotStore<Readonly<Record<string, string>>>({}, { persist: 'kvr.conversation.drafts' })

/** Older drafts than these are forgotten: conversations go away without telling. */
const KEPT = 50

export function readDraft(sessionId: string): string {
  return drafts.getSnapshot()[sessionId] ?? ''
}

export function writeDraft(sessionId: string, text: string): void {
  const { [sessionId]: _, ...others } = drafts.getSnapshot()
  const kept = Object.fromEntries(Object.entries(others).slice(-KEPT + 1))
  drafts.set(text ? { ...kept, [sessionId]: text } : kept)
}
