import { mentionOf } from '@kestrove-ai/kvr-api-remotes'
import type { SessionBinding, SessionList } from '@kestrove-ai/kvr-api-remotes/client'
import { createSnapshotStore, derive, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { InputReference, InputSource, InputSpan } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import type { AttachedPath, ContentPart } from '@kestrove-ai/kvr-session'
import type { ConversationInput, DraftOptions, InputState } from '../services.ts'
import { admitFiles, type DraftAttachments, type Refusal, type StoredFile } from './draft-attachments.ts'
import {
  countedPlace,
  fieldPlace,
  type Piece,
  piecesOf,
  type References,
  seenFrom,
  sentPieces,
  signOf,
  wordsOf,
} from './draft-text.ts'
import { draftIds, keepDraft, readDraft } from './drafts.ts'

/** The paths are those of files and folders that the user has attached by hand. */
export type Deliver = (text: string, attachmentIds: string[], attachedPaths: string[]) => Promise<void>

interface SentMessage {
  content: readonly ContentPart[]
  attached?: readonly AttachedPath[]
}

/** What the composer shows. */
export interface Writing {
  phase: InputState['phase']
  /** As it stands in the field. */
  text: string
  rev: number
  references: References
  attachmentIds: readonly string[]
  notice?: Notice
}

export interface Notice {
  kind: 'info' | 'error'
  text: string
  /** Tells two notices of the same text apart. */
  serial: number
}

/** The composers of all conversations. What is written in one stays while the user looks elsewhere. */
export class ComposerInputs {
  readonly attachments: DraftAttachments
  readonly #sources: ExternalStore<readonly InputSource[]>
  readonly #inputs = new Map<string, ComposerInput>()
  readonly #scopes = new WeakMap<object, ComposerInput>()
  #sessions: SessionList['byId'] = {}

  constructor(attachments: DraftAttachments, sources: ExternalStore<readonly InputSource[]>) {
    this.attachments = attachments
    this.#sources = sources
    let before = attachments.uploads.getSnapshot()
    attachments.uploads.subscribe(() => {
      const now = attachments.uploads.getSnapshot()
      const isNew = [...now].some(([id, { status }]) => status === 'ready' && before.get(id)?.status !== 'ready')
      before = now
      // What is still on its way tells of that many times a second.
      if (isNew) for (const input of this.#inputs.values()) input.keep()
    })
  }

  /** The composer of an open conversation. */
  of({ sessionId, scope }: Pick<SessionBinding, 'sessionId' | 'scope'>): ComposerInput {
    const input = this.#find(sessionId)
    if (!this.#scopes.has(scope)) {
      this.#scopes.set(scope, input)
      scope.on('slash/input-insert-reference', ({ span, reference }) => input.insertReference(reference, span))
    }
    return input
  }

  at(scope: object): ComposerInput | undefined {
    return this.#scopes.get(scope)
  }

  /** In a conversation without a message the draft of another such goes on: another folder, the same words. */
  begin(sessionId: string): void {
    const isNew = (id: string) => readDraft(id)?.isNew && this.#sessions[id]?.blank !== false
    const other = draftIds().find((id) => id !== sessionId && isNew(id))
    const from = other && this.#sessions[other]?.cwd
    const isElsewhere = from !== this.#sessions[sessionId]?.cwd
    this.#find(sessionId).begin(other ? this.#find(other) : undefined, isElsewhere ? from : undefined)
  }

  /** A draft goes with its conversation. */
  follow(list: ExternalStore<Pick<SessionList, 'byId'>>): () => void {
    this.#sessions = list.getSnapshot().byId
    return list.subscribe(() => {
      const { byId } = list.getSnapshot()
      for (const id of draftIds().filter((id) => this.#sessions[id] && !byId[id])) {
        this.#find(id).clear()
        this.#inputs.delete(id)
      }
      this.#sessions = byId
    })
  }

  #find(sessionId: string): ComposerInput {
    const input = this.#inputs.get(sessionId) ?? new ComposerInput(sessionId, this.attachments, this.#sources)
    this.#inputs.set(sessionId, input)
    return input
  }
}

export class ComposerInput implements ConversationInput {
  readonly attachments: DraftAttachments
  readonly state: ExternalStore<InputState>
  readonly writing: ExternalStore<Writing>
  /** Set while the field is on the page: edits it as typing does, or answers false. */
  editField: ((start: number, end: number, text: string) => boolean) | undefined
  readonly #sessionId: string
  readonly #sources: ExternalStore<readonly InputSource[]>
  readonly #store
  #isNew: boolean
  #isPrepared = false
  /** The text that is to be sent as soon as the message on its way has arrived. */
  #next: { rev: number; deliver: Deliver } | undefined

  constructor(sessionId: string, attachments: DraftAttachments, sources: ExternalStore<readonly InputSource[]>) {
    const draft = readDraft(sessionId)
    this.#sessionId = sessionId
    this.attachments = attachments
    this.#sources = sources
    this.#isNew = draft?.isNew ?? false
    this.#store = createSnapshotStore<Writing>({
      phase: 'editing',
      text: draft?.text ?? '',
      rev: 0,
      references: draft?.references ?? {},
      attachmentIds: (draft?.attachments ?? []).map((stored) => attachments.restore(stored, sessionId).id),
    })
    this.writing = this.#store
    this.state = derive(this.#store, (writing) => this.#describe(writing))
  }

  /** `folder` is that of the other conversation, where it is not the same. */
  begin(other: ComposerInput | undefined, folder?: string): void {
    this.#isNew = true
    const isFree = this.#isEmpty() && !this.#isPrepared
    this.#isPrepared = false
    if (!other || !isFree) return
    const { phase, text, references, attachmentIds } = other.#store.getSnapshot()
    // Its images are part of the message that is on its way.
    if (phase === 'sending') return
    other.#change({ text: '', attachmentIds: [] })
    this.#change({ text, references: folder ? seenFrom(folder, references) : references, attachmentIds })
  }

  write(text: string): void {
    this.#change({ text })
  }

  /** Changes a piece of the text; places as in the field. */
  replace(start: number, end: number, words: string): void {
    if (this.editField?.(start, end, words)) return
    const { text } = this.#store.getSnapshot()
    this.#change({ text: text.slice(0, start) + words + text.slice(end) })
  }

  /** A piece of the field as others name it. */
  spanOf(start: number, end: number): InputSpan {
    const { text, rev, references } = this.#store.getSnapshot()
    const pieces = piecesOf(text, references)
    return { start: countedPlace(pieces, start), end: countedPlace(pieces, end), draftRev: rev }
  }

  /** A piece of the text for the clipboard. */
  wordsBetween(start: number, end: number): string {
    const { text, references } = this.#store.getSnapshot()
    return wordsOf(piecesOf(text.slice(start, end), references), (reference) => this.#words(reference, 'clipboardText'))
  }

  insertReference(reference: InputReference | { clipboardText: string }, span: InputSpan): boolean {
    const { text, rev, references, phase } = this.#store.getSnapshot()
    if (span.draftRev !== rev || phase === 'sending') return false
    const pieces = piecesOf(text, references)
    const start = fieldPlace(pieces, span.start)
    const end = fieldPlace(pieces, span.end)
    let words = reference.clipboardText
    if ('label' in reference) {
      words = signOf(reference, references)
      this.#change({ references: { ...references, [words]: reference } })
    }
    if (words) {
      // Read as text, it begins and ends at a blank.
      if (/\S$/.test(text.slice(0, start))) words = ` ${words}`
      if (!/^\s/.test(text.slice(end))) words += ' '
    }
    this.replace(start, end, words)
    return true
  }

  notify(kind: Notice['kind'], text: string): void {
    const { notice } = this.#store.getSnapshot()
    this.#change({ notice: { kind, text, serial: (notice?.serial ?? 0) + 1 } })
  }

  dismiss(): void {
    this.#change({ notice: undefined })
  }

  requestDraftInitialization({ prompt = '', whenDraftExists, clearPreviousDraft }: DraftOptions) {
    if (this.#store.getSnapshot().phase === 'sending') return 'blocked'
    this.#isPrepared = true
    const replaces = (whenDraftExists ?? (clearPreviousDraft ? 'replace' : 'keep')) === 'replace'
    if (!replaces && !this.#isEmpty()) return 'kept'
    this.clear(prompt)
    return 'initialized'
  }

  clear(text = ''): void {
    for (const id of this.#store.getSnapshot().attachmentIds) this.attachments.drop(id)
    this.#change({ text, attachmentIds: [] })
  }

  /** Answers why some of the files can't be added. */
  addFiles(files: readonly File[]): Refusal | undefined {
    const { attachmentIds } = this.#store.getSnapshot()
    const { admitted, refusal } = admitFiles(files, this.attachments.resolve(attachmentIds))
    const added = admitted.map((file) => this.attachments.add(file, this.#sessionId).id)
    if (added.length) this.#change({ attachmentIds: [...attachmentIds, ...added] })
    return refusal
  }

  removeAttachment(id: string): void {
    this.attachments.drop(id)
    this.#change({ attachmentIds: this.#store.getSnapshot().attachmentIds.filter((other) => other !== id) })
  }

  /** Takes up a message that was not sent after all. */
  takeUp({ content, attached = [] }: SentMessage): void {
    const { text, attachmentIds, references: before } = this.#store.getSnapshot()
    const references = { ...before }
    const write = ({ text, reference }: Piece) => {
      if (!reference) return text
      const sign = signOf(reference, references)
      // What is found in the text may have been pasted.
      const attachedPath = attached.find(({ path }) => [path, mentionOf(path)].includes(reference.ref))?.path
      references[sign] = { ...reference, attachedPath }
      return sign
    }
    const words = content.flatMap((part) =>
      part.type === 'text' ? sentPieces(part.text, this.#sources.getSnapshot()).map(write).join('') : [],
    )
    const images = content.flatMap((part) =>
      part.type === 'image' ? this.attachments.restore(part.attachment, this.#sessionId).id : [],
    )
    this.#change({
      text: [...words, text].filter(Boolean).join('\n'),
      references,
      attachmentIds: [...images, ...attachmentIds],
    })
  }

  /** Forgets the draft of an earlier start that ended before it could note that this was sent. */
  forget({ content }: SentMessage): void {
    const { rev } = this.#store.getSnapshot()
    const { text, imageIds } = this.#message()
    const words = content.flatMap((part) => (part.type === 'text' ? [part.text] : []))
    const images = content.flatMap((part) => (part.type === 'image' ? [part.attachment.attachmentId] : []))
    if (!rev && text === words.join('\n') && imageIds.join() === images.join()) this.clear()
  }

  /** What is typed while the message is on its way belongs to the next one; if it can't be sent, both stay. */
  async send(deliver: Deliver): Promise<void> {
    const { phase, text, rev, attachmentIds } = this.#store.getSnapshot()
    if (phase === 'sending') {
      this.#next = text.trim() ? { rev, deliver } : undefined
      return
    }
    const message = this.#message()
    this.#change({ phase: 'sending', text: '', notice: undefined })
    try {
      await deliver(message.text, message.imageIds, message.attachedPaths)
      this.#isNew = false
      const added = this.#store.getSnapshot().attachmentIds.filter((id) => !attachmentIds.includes(id))
      this.#change({ phase: 'editing', attachmentIds: added })
      for (const id of attachmentIds) this.attachments.drop(id)
    } catch (error) {
      const next = this.#store.getSnapshot().text
      this.#change({ phase: 'editing', text: [text, next].filter(Boolean).join('\n') })
      this.notify('error', error instanceof Error ? error.message : String(error))
    }
    const next = this.#next
    this.#next = undefined
    if (next?.rev === this.#store.getSnapshot().rev && this.isReady()) await this.send(next.deliver)
  }

  /** Whether there is a message, and the host has all that it carries. */
  isReady(): boolean {
    const { attachmentIds, phase } = this.#store.getSnapshot()
    return (
      phase === 'editing' && !this.#isEmpty() && this.attachments.stored(attachmentIds).length === attachmentIds.length
    )
  }

  /** For the next start of the page. A message on its way is kept until it has arrived. */
  keep(): void {
    const { phase, text, references, attachmentIds } = this.#store.getSnapshot()
    if (phase === 'sending') return
    const attachments = this.attachments.stored(attachmentIds)
    const used = Object.fromEntries(Object.entries(references).filter(([sign]) => text.includes(sign)))
    const draft = { text, references: used, attachments, isNew: this.#isNew }
    keepDraft(this.#sessionId, text || attachments.length ? draft : undefined)
  }

  /** What is written, as it is sent. */
  #message() {
    const { text, references, attachmentIds } = this.#store.getSnapshot()
    const pieces = piecesOf(text, references)
    const words = wordsOf(pieces, (reference) => this.#words(reference, 'serialize'))
    const stored = this.attachments.stored(attachmentIds)
    const files = stored.flatMap((attachment) => ('path' in attachment ? pathOf(attachment, this.#sessionId) : []))
    return {
      text: [...files.map(mentionOf), words.trim()].filter(Boolean).join('\n'),
      imageIds: stored.flatMap((attachment) => ('attachmentId' in attachment ? attachment.attachmentId : [])),
      attachedPaths: [...files, ...pieces.flatMap(({ reference }) => reference?.attachedPath ?? [])],
    }
  }

  #isEmpty(): boolean {
    const { text, attachmentIds } = this.#store.getSnapshot()
    return !text.trim() && !attachmentIds.length
  }

  #change(change: Partial<Writing>): void {
    const before = this.#store.getSnapshot()
    const isOther = change.text !== undefined && change.text !== before.text
    this.#store.set({ ...before, ...change, rev: before.rev + (isOther ? 1 : 0) })
    if (isOther || change.attachmentIds || change.phase) this.keep()
  }

  #words(reference: InputReference, kind: 'serialize' | 'clipboardText'): string {
    const source = this.#sources.getSnapshot().find(({ name }) => name === reference.source)
    return source?.codec?.[kind](reference.ref) ?? reference.clipboardText
  }

  #describe({ phase, text, rev, references, attachmentIds }: Writing): InputState {
    const pieces = piecesOf(text, references)
    const write = (reference: InputReference) => this.#words(reference, 'clipboardText')
    return {
      phase,
      draft: wordsOf(pieces, write),
      draftRev: rev,
      occurrences: pieces.flatMap(({ reference }) =>
        reference ? { source: reference.source, ref: reference.ref, length: write(reference).length } : [],
      ),
      claim: null,
      attachmentIds,
    }
  }
}

/** How the text names a file. The draft may have begun in another conversation. */
function pathOf({ path, relativePath, sessionId }: StoredFile, here: string): string {
  return sessionId === here ? relativePath : path
}
