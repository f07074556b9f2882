import type { ConversationInput } from '@kestrove-ai/kvr-client-ui-conversation/client'
import type { DesktopFilePathBridge } from '../../folders/file-paths-contract.ts'
import { append, appendFolderReference, fileReference, watchDraft } from './composer-references.ts'

export interface DropPlace {
  input: ConversationInput
  bridge: DesktopFilePathBridge
  /** Whether the composer that the files were dropped on still shows this draft. */
  isCurrent: () => boolean
  /** Whether it takes files now. */
  available: () => boolean
  /** Sends what cannot stay where it is. */
  addFiles: (files: readonly File[]) => void
  notice: (key: 'failed' | 'stale' | 'added', count?: number) => string
}

/** As many as one can pick. The page stands still while the path of each is looked up. */
const MOST_STAYING = 256

/** Folders and documents stay where they are, and the text speaks of them; everything else is sent along. */
export async function addDropped(
  place: DropPlace,
  files: readonly File[],
  directories: ReadonlySet<File>,
): Promise<void> {
  const { input, bridge, isCurrent, available, addFiles, notice } = place
  const draft = watchDraft(input)
  try {
    // Of more files the composer says how many it takes.
    const isText = files.length <= MOST_STAYING
    const staying = files.filter((file) => directories.has(file) || (isText && isDocument(file)))
    if (staying.length > MOST_STAYING) throw new Error('too many folders at once')
    const folders = new Set(await bridge.directoryPathsForFiles(staying))
    // Not before: a page that has just loaded learns of paths only there.
    const paths = new Map(staying.map((file) => [file, bridge.getPathForFile(file)]))
    // A folder can't be sent.
    if ([...directories].some((file) => !folders.has(paths.get(file)!))) throw new Error('a folder lies nowhere')
    if (!isCurrent()) return
    const added = !draft.isStale() && available() && addReferences({ input, files, paths, folders })
    if (!added) return input.notify('error', notice('stale'))
    if (added.folders) input.notify('info', notice('added', added.folders))
    // Last: what it says of a file that it refuses has to stay.
    if (added.others.length) addFiles(added.others)
  } catch {
    if (isCurrent()) input.notify('error', notice('failed'))
  } finally {
    draft.stop()
  }
}

interface Dropped {
  input: ConversationInput
  files: readonly File[]
  paths: ReadonlyMap<File, string>
  folders: ReadonlySet<string>
}

/** Answers how many folders the text speaks of now, and what is left; nothing when the text takes no more. */
function addReferences({ input, files, paths, folders }: Dropped): { folders: number; others: File[] } | undefined {
  const handled = new Set<string>()
  const added = { folders: 0, others: [] as File[] }
  for (const file of files) {
    const path = paths.get(file)
    if (!path) {
      added.others.push(file)
      continue
    }
    const isFolder = folders.has(path)
    if (handled.has(path)) continue
    handled.add(path)
    const isAdded = isFolder
      ? appendFolderReference(input, path, file.name)
      : append(input, fileReference(path, file.name))
    if (!isAdded) return undefined
    if (isFolder) added.folders += 1
  }
  return added
}

function isDocument({ name, type }: File): boolean {
  return /\.(?:pdf|docx?|xlsx?|pptx?)$/i.test(name) || type === 'application/pdf'
}
