/** Whether files of the system are dragged, and not something of the page. */
export function hasFilePayload(data: DataTransfer): boolean {
  return data.types.includes('Files') || fileItems(data).length > 0
}

/** While it is dragged, only the number of files can be told. */
export function mayContainSingleDroppedDirectory(data: DataTransfer): boolean {
  const items = fileItems(data)
  if (!items.length) return hasFilePayload(data)
  return items.length === 1 && !items[0]!.webkitGetAsEntry()?.isFile
}

/** The one folder that was dropped. `allowAmbiguous` also takes what may be none: the caller asks the main process. */
export function singleDroppedDirectory(
  data: DataTransfer,
  { allowAmbiguous }: { allowAmbiguous: boolean },
): File | undefined {
  const items = fileItems(data)
  if (items.length > 1) return undefined
  const only = data.files.length === 1 ? data.files[0] : undefined
  const entry = items[0]?.webkitGetAsEntry()
  if (!entry) return allowAmbiguous ? only : undefined
  return entry.isDirectory ? (items[0]!.getAsFile() ?? only) : undefined
}

/** "" in a browser, which doesn't tell. */
export async function pathOfDropped(folder: File): Promise<string> {
  const bridge = window.__KVR_DESKTOP_FILE_PATH__
  // A page that has just loaded knows no paths before this has answered.
  await bridge?.directoryPathsForFiles?.([folder])
  return bridge?.getPathForFile(folder) ?? ''
}

function fileItems(data: DataTransfer): DataTransferItem[] {
  return [...data.items].filter(({ kind }) => kind === 'file')
}
