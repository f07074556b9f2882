import type { ConversationInput, InputState } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { InputReference, InputSource, WrittenReference } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { findFolderReferences, folderReferenceText } from '../../common/folder-reference-contract.ts'
import { formatFileMention } from './file-mention.ts'

export const COMPOSER_FOLDER_SOURCE = 'desktop-folder'

/** Offers nothing: it only knows the text of references that are dropped or picked. */
export const folderReferenceSource: InputSource = {
  trigger: '@',
  name: COMPOSER_FOLDER_SOURCE,
  candidates: () => [],
  codec: { clipboardText: folderReferenceText, serialize: folderReferenceText, find: findFolders },
}

function findFolders(text: string): WrittenReference[] {
  return findFolderReferences(text).map(({ path, name, ...place }) => ({
    ...place,
    ref: path,
    label: name,
    appearance: 'folder',
  }))
}

/** A folder is named once. Answers whether the text speaks of it now. */
export function appendFolderReference(input: ConversationInput, path: string, label: string): boolean {
  const { occurrences } = input.state.getSnapshot()
  if (occurrences.some(({ source, ref }) => source === COMPOSER_FOLDER_SOURCE && ref === path)) return true
  const clipboardText = folderReferenceText(path)
  const reference = { source: COMPOSER_FOLDER_SOURCE, ref: path, label, clipboardText, attachedPath: path }
  return append(input, { ...reference, appearance: 'folder' })
}

/** A file that stays where it is. Fails for a path that no text can name. */
export function fileReference(path: string, label: string): InputReference {
  const mention = formatFileMention({ path, kind: 'file' })
  if (!mention) throw new Error('this path cannot be represented as a file reference')
  // The host's own source of files knows its text.
  return { source: 'reference', ref: mention, label, appearance: 'file', clipboardText: mention, attachedPath: path }
}

/** Puts it behind everything that is written. Answers false when the text cannot be changed now. */
export function append(input: ConversationInput, reference: InputReference): boolean {
  const state = input.state.getSnapshot()
  const end = composerDraftEnd(state)
  return input.insertReference(reference, { start: end, end, draftRev: state.draftRev })
}

/** Where the text ends, as others count it: a reference is one character, and so is a command that was called. */
export function composerDraftEnd({ draft, claim, occurrences }: InputState): number {
  const command = claim ? claim.token.trimEnd().length - 1 : 0
  return draft.length - command - occurrences.reduce((sum, { length }) => sum + length - 1, 0)
}

const ON_ITS_WAY: ReadonlySet<string> = new Set(['adjudicating', 'submitting', 'sending'])

export function isOnItsWay({ phase }: InputState): boolean {
  return ON_ITS_WAY.has(phase)
}

/** Notices when the message is sent or emptied, so that nothing that comes late ends up in the next one. */
export function watchDraft({ state }: ConversationInput): { isStale(): boolean; stop(): void } {
  let before = state.getSnapshot()
  let stale = isOnItsWay(before)
  const stop = state.subscribe(() => {
    const now = state.getSnapshot()
    stale ||= isOnItsWay(now) || (before.draft !== '' && now.draft === '')
    before = now
  })
  return { isStale: () => stale, stop }
}
