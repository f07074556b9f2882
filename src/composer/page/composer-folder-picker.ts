import type { ConversationInput } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { DesktopFilePathBridge, DesktopPickedAttachment } from '../../folders/file-paths-contract.ts'
import { append, appendFolderReference, fileReference, isOnItsWay, watchDraft } from './composer-references.ts'

interface PickerPlace {
  /** The conversation whose file input this is for. */
  surface: () => Element | null | undefined
  input: ConversationInput
  bridge: DesktopFilePathBridge
  /** Whether the composer takes files now. */
  available: () => boolean
  addFiles: (files: readonly File[]) => void
  notice: (key: 'failed' | 'stale') => string
}

/** Opens the system's own dialog in place of the page's: it offers folders too, and tells where files lie. */
export function installComposerFolderPicker(place: PickerPlace): () => void {
  const { surface, input, bridge, available } = place
  const installed = new AbortController()
  let isRunning = false

  const onClick = async (event: MouseEvent) => {
    if (!isFileInput(event.target) || !bridge.pickAttachments) return
    const owner = surface()
    if (!owner || event.target.closest('[data-conversation-content]') !== owner) return
    event.preventDefault()
    if (isRunning || !available() || isOnItsWay(input.state.getSnapshot())) return
    isRunning = true
    const draft = watchDraft(input)
    try {
      const picked = await bridge.pickAttachments()
      if (installed.signal.aborted || !picked.length) return
      if (draft.isStale() || !available() || !addPicked(place, picked)) input.notify('error', place.notice('stale'))
    } catch {
      if (!installed.signal.aborted) input.notify('error', place.notice('failed'))
    } finally {
      draft.stop()
      isRunning = false
    }
  }

  document.addEventListener('click', onClick, { capture: true, signal: installed.signal })
  return () => installed.abort()
}

/** Answers false when the text does not take what was picked; the rest is left out then. */
function addPicked({ input, addFiles }: PickerPlace, picked: readonly DesktopPickedAttachment[]): boolean {
  // All texts first: where one of them cannot be written, nothing is added.
  const references = picked
    .filter(({ image }) => !image)
    .map(({ path, name, directory }) => (directory ? { path, name } : fileReference(path, name)))
  const images = picked.flatMap(({ name, image }) => (image ? new File([image.bytes], name, { type: image.type }) : []))
  for (const reference of references) {
    const isAdded =
      'path' in reference ? appendFolderReference(input, reference.path, reference.name) : append(input, reference)
    if (!isAdded) return false
  }
  if (images.length) addFiles(images)
  return true
}

function isFileInput(target: EventTarget | null): target is HTMLInputElement {
  return target instanceof HTMLInputElement && target.type === 'file' && target.multiple && Boolean(target.hidden)
}
