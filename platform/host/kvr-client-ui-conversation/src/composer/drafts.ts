import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { StoredAttachment } from './draft-attachments.ts'
import type { References } from './draft-text.ts'

/** What is written in a conversation but not sent. */
export interface Draft {
  /** As it stands in the field. */
  text: string
  references: References
  attachments: readonly StoredAttachment[]
  /** Nothing has been said in the conversation, so another new one may go on with this. */
  isNew: boolean
}

/** By conversation. It outlives the page. */
const drafts = createSnapshotStore<Readonly<Record<string, Draft>>>({}, { persist: 'kvr.drafts' })

/**
 * So much is kept beside the latest one, the later first: the browser has little room for all that the page keeps, and a
 * conversation can go away while no page looks.
 */
const MOST_CHARACTERS = 1_000_000

/** Typing changes a draft many times a second; more often than this it need not be kept. */
const DELAY_MS = 300

const changed = new Map<string, Draft | undefined>()
let timer: ReturnType<typeof setTimeout> | undefined

export function readDraft(sessionId: string): Draft | undefined {
  return changed.has(sessionId) ? changed.get(sessionId) : drafts.getSnapshot()[sessionId]
}

/** Keeps the draft, or with nothing forgets it. */
export function keepDraft(sessionId: string, draft: Draft | undefined): void {
  changed.set(sessionId, draft)
  timer ??= setTimeout(keepChanged, DELAY_MS)
}

/** The conversations that have one. */
export function draftIds(): string[] {
  const ids = new Set([...changed.keys(), ...Object.keys(drafts.getSnapshot())])
  return [...ids].filter((id) => readDraft(id))
}

function keepChanged(): void {
  clearTimeout(timer)
  timer = undefined
  if (!changed.size) return
  const others = Object.entries(drafts.getSnapshot()).filter(([id]) => !changed.has(id))
  const latest = [...changed].filter((entry): entry is [string, Draft] => entry[1] !== undefined)
  changed.clear()
  let room = MOST_CHARACTERS
  const kept = [...others, ...latest].reverse().filter((entry, index) => {
    const { length } = JSON.stringify(entry)
    // One that is too long takes no others along.
    if (index && length > room) return false
    if (index) room -= length
    return true
  })
  drafts.set(Object.fromEntries(kept.reverse()))
}

addEventListener('pagehide', keepChanged)
