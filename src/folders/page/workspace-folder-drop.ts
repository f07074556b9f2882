import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { messageOf } from '../../common/message-of.ts'
import {
  hasFilePayload,
  mayContainSingleDroppedDirectory,
  pathOfDropped,
  singleDroppedDirectory,
} from './dragged-directory.ts'
import css from './workspace-folder-drop.css?inline'

/** The sidebar marks the element that takes folders. */
const TARGET = '[data-kvr-workspace-drop-target]'
const ERROR_MS = 3000
/** A sidebar that is folded has no room for words. */
const NARROW_PX = 120

const TEXTS = {
  en: {
    ready: 'Drop to add workspace',
    busy: 'Adding workspace…',
    invalid: 'Drop exactly one folder',
    unavailable: 'Velquarin could not read this folder path',
  },
  zh: {
    ready: '松开以添加工作区',
    busy: '正在添加工作区…',
    invalid: '请只拖入一个文件夹',
    unavailable: 'Velquarin 无法读取这个文件夹路径',
  },
}

export interface WorkspaceFolderDropActions {
  /** Says what the host has said in the user's language. */
  translate(said: string): string
  create(input: { path: string }): Promise<{ workspaceId: string }>
  /** Tells the user itself of what goes wrong. */
  startSession(workspaceId: string): void
  /** Absent where every folder may be a workspace. */
  validateDirectory?(path: string): Promise<boolean>
}

/** A folder of the system that is dropped on the workspaces becomes one, with a new conversation. */
export function installWorkspaceFolderDrop(actions: WorkspaceFolderDropActions): () => void {
  const installed = new AbortController()
  const removeStyles = installStyles('kvr-plugin-desktop', 'workspace-folder-drop', css)
  const feedback = createFeedback()
  let busy = false

  const dragOver = (event: DragEvent) => {
    const target = targetOf(event)
    if (!target) return
    event.preventDefault()
    const data = event.dataTransfer!
    const isAcceptable = !busy && mayContainSingleDroppedDirectory(data)
    data.dropEffect = isAcceptable ? 'copy' : 'none'
    if (isAcceptable) feedback.show(target, 'ready', texts().ready)
    // Said now: the browser sends no drop that it was to refuse.
    else if (!busy) feedback.fail(target, texts().invalid)
  }

  const dragLeave = ({ target, relatedTarget }: DragEvent) => {
    const shown = feedback.target()
    // Also comes in place of the drop that was refused, when what is wrong must stay to be read.
    if (shown?.dataset.kvrDesktopDropState === 'error') return
    if (busy || !shown?.contains(target as Node) || shown.contains(relatedTarget as Node | null)) return
    feedback.hide()
  }

  const drop = async (event: DragEvent) => {
    const target = targetOf(event)
    if (!target) return
    event.preventDefault()
    event.stopPropagation()
    if (busy) return
    const folder = singleDroppedDirectory(event.dataTransfer!, { allowAmbiguous: Boolean(actions.validateDirectory) })
    if (!folder) return feedback.fail(target, texts().invalid)
    busy = true
    feedback.show(target, 'busy', texts().busy)
    try {
      const path = await pathOfDropped(folder)
      if (!path.trim()) throw new Error(texts().unavailable)
      await adoptWorkspaceFolder(path, actions)
      feedback.hide()
    } catch (error) {
      if (!installed.signal.aborted) feedback.fail(target, actions.translate(messageOf(error)))
    }
    busy = false
  }

  // Before the page's own listeners, which would take the folder for something to send.
  const options = { capture: true, signal: installed.signal }
  document.addEventListener('dragover', dragOver, options)
  document.addEventListener('dragleave', dragLeave, options)
  document.addEventListener('drop', drop, options)
  document.addEventListener('dragend', () => busy || feedback.hide(), options)
  // No pointer moves during a drag: the program that it came from has died.
  document.addEventListener('pointermove', feedback.forgetDrag, options)
  return () => {
    installed.abort()
    feedback.hide()
    removeStyles()
  }
}

async function adoptWorkspaceFolder(path: string, actions: WorkspaceFolderDropActions): Promise<void> {
  if (actions.validateDirectory && !(await actions.validateDirectory(path)))
    throw new Error('Velquarin rejected this workspace location')
  const { workspaceId } = await actions.create({ path })
  actions.startSession(workspaceId)
}

/** What a target says of the drag; one at a time. */
function createFeedback() {
  let target: HTMLElement | undefined
  let element: HTMLElement | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    delete target?.dataset.kvrDesktopDropState
    element?.remove()
    target = undefined
    element = undefined
  }

  function show(next: HTMLElement, state: 'ready' | 'busy' | 'error', message: string): void {
    clearTimeout(timer)
    const text = state !== 'error' && next.clientWidth < NARROW_PX ? '+' : message
    // A drag that goes on says the same many times a second, which would be read aloud each time.
    if (target === next && next.dataset.kvrDesktopDropState === state && element?.textContent === text) return
    if (target !== next) hide()
    target = next
    target.dataset.kvrDesktopDropState = state
    element ??= target.appendChild(document.createElement('div'))
    element.className = 'kvrDesktopWorkspaceDropFeedback'
    element.role = state === 'error' ? 'alert' : 'status'
    element.ariaLive = state === 'error' ? 'assertive' : 'polite'
    element.textContent = text
  }

  return {
    target: () => target,
    show,
    hide,
    forgetDrag() {
      if (target?.dataset.kvrDesktopDropState === 'ready') hide()
    },
    fail(next: HTMLElement, message: string) {
      show(next, 'error', message)
      timer = setTimeout(hide, ERROR_MS)
    },
  }
}

function targetOf({ target, dataTransfer }: DragEvent): HTMLElement | undefined {
  if (!dataTransfer || !hasFilePayload(dataTransfer)) return undefined
  return (target instanceof Element && target.closest<HTMLElement>(TARGET)) || undefined
}

function texts(): (typeof TEXTS)['en'] {
  return TEXTS[/^zh/i.test(document.documentElement.lang || navigator.language) ? 'zh' : 'en']
}
