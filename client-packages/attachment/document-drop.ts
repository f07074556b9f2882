import { useEffect, useEffectEvent, useRef, useState } from 'react'

/** Marks a drag that began on the page, whose file only the page has. */
const DRAGGED_WITHIN = 'application/x-kvr-file'

interface DropTarget {
  canAcceptDrop: boolean
  onAddFiles: (files: readonly File[], directories: ReadonlySet<File>) => void
  readFileDrag: (data: DataTransfer) => File | undefined
}

/** Takes files that are dropped anywhere on the page. Answers whether some are being dragged over it. */
export function useDocumentDrop(target: DropTarget): boolean {
  const [isDragging, setDragging] = useState(false)
  const entered = useRef(new Set<EventTarget | null>())
  const latest = useEffectEvent(() => target)
  useEffect(() => installDocumentDropEvents(() => latest(), entered.current, setDragging), [])
  return isDragging
}

/**
 * `entered` are the elements under the drag, from the outside in. Another element that takes files, such as a dialog
 * that asks for a folder, has its own word with the user: `setDragging` hears false there.
 */
export function installDocumentDropEvents(
  target: () => DropTarget,
  entered: Set<EventTarget | null>,
  setDragging: (isDragging: boolean) => void,
): () => void {
  const installed = new AbortController()
  const reset = () => {
    entered.clear()
    setDragging(false)
  }
  const listen = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', work: (event: DragEvent) => void) =>
    document.addEventListener(type, (event) => isForUs(event) && work(event), { signal: installed.signal })

  listen('dragenter', (event) => {
    event.preventDefault()
    if (!entered.size && !isWithinPage(event)) setDragging(true)
    entered.add(event.target)
  })
  listen('dragover', (event) => {
    const isTaken = event.defaultPrevented
    event.preventDefault()
    const { canAcceptDrop } = target()
    if (canAcceptDrop) event.dataTransfer!.dropEffect = 'copy'
    // A composer that refuses files does not speak for the rest of the page.
    else if (!isTaken) event.dataTransfer!.dropEffect = 'none'
    if (!isWithinPage(event)) setDragging(!isTaken)
  })
  listen('dragleave', (event) => {
    entered.delete(event.target)
    // An element that went away under the drag is never left.
    for (const element of entered) if (!(element as Node).isConnected) entered.delete(element)
    if (!entered.size || leavesWindow(event)) reset()
  })
  listen('drop', (event) => {
    event.preventDefault()
    reset()
    const { canAcceptDrop, readFileDrag, onAddFiles } = target()
    if (!canAcceptDrop) return
    const data = event.dataTransfer!
    const dragged = isWithinPage(event) ? readFileDrag(data) : undefined
    const files = dragged ? [dragged] : [...data.files]
    if (files.length) onAddFiles(files, droppedDirectories(data, files))
  })
  // Another element that takes the drop may keep it from the document.
  window.addEventListener('drop', reset, { capture: true, signal: installed.signal })
  window.addEventListener('dragend', reset, { signal: installed.signal })
  // The browser tells nothing of the end of a drag whose program has died, but no pointer moves during one.
  window.addEventListener('pointermove', reset, { signal: installed.signal })
  return () => installed.abort()
}

/** The page stands still while the browser looks at each; of so many hardly any can be added. */
const MOST_LOOKED_AT = 1000

/** The folders among the files: the browser tells only while the drop is being handled. */
export function droppedDirectories(data: DataTransfer, files: readonly File[]): Set<File> {
  const items = [...data.items].filter(({ kind }) => kind === 'file')
  const lookedAt = files.slice(0, MOST_LOOKED_AT)
  return new Set(lookedAt.filter((_, index) => items[index]?.webkitGetAsEntry()?.isDirectory))
}

/** What is dragged within the page is added only where it is meant to be. */
function isForUs(event: DragEvent): boolean {
  if (!isWithinPage(event)) return event.dataTransfer?.types.includes('Files') ?? false
  return event.target instanceof Element && event.target.closest('[data-composer-card]') !== null
}

function isWithinPage({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.includes(DRAGGED_WITHIN) ?? false
}

function leavesWindow({ target, clientX: x, clientY: y }: DragEvent): boolean {
  const isRoot = target === document.documentElement || target === document.body
  return isRoot && (x <= 0 || y <= 0 || x >= innerWidth || y >= innerHeight)
}
