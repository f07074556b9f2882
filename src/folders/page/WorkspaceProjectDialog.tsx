/*
 * Shows a modal form for a project's name and source folder, and leaves the work on them to
 * `useProjectDraft`. The draft's `phase` drives the view: unless it is `idle`, the fields and the
 * ways to cancel are disabled. A folder comes from the picker or from a drop on the source button,
 * while the overlay catches files dragged elsewhere. `finish` ends it all, called by the draft
 * with the workspace or by a cancel with nothing.
 */
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import Folder from 'lucide-react/icons/folder'
import FolderPlus from 'lucide-react/icons/folder-plus'
import X from 'lucide-react/icons/x'
import type { DragEvent, FormEvent, KeyboardEvent, MouseEvent } from 'react'
import { useLayoutEffect, useRef, useState } from 'react'
import type { DesktopCreateProjectRequest } from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { hasFilePayload, mayContainSingleDroppedDirectory } from './dragged-directory.ts'
import { type ProjectFolders, useProjectDraft } from './project-draft.ts'

interface Props extends ProjectFolders, Pick<DesktopCreateProjectRequest, 'commit' | 'returnFocusTo'> {
  closed: AbortSignal
  /** With nothing when the user thinks better of it. */
  finish: (workspace?: { workspaceId: string }) => void
}

/** Asks for a name and a folder. Everything else on the page waits. */
export function WorkspaceProjectDialog({ returnFocusTo, finish, ...options }: Props) {
  const draft = useProjectDraft({ ...options, onCreated: finish })
  const { title, directory, phase, failure, canCreate } = draft
  const [drag, setDrag] = useState<'idle' | 'acceptable' | 'rejected'>('idle')
  const dialog = useRef<HTMLDivElement>(null)
  const nameField = useRef<HTMLInputElement>(null)
  const source = useRef<HTMLButtonElement>(null)
  const createButton = useRef<HTMLButtonElement>(null)
  // An Enter that confirms composed text must not submit the form. A ref gives the handlers the
  // current value without a render.
  const isComposing = useRef(false)
  const pressedInside = useRef(false)
  const busy = phase !== 'idle'
  const cancel = () => busy || finish()

  // The page is taken before the name field gets the focus, so that `takePage` can still see which
  // element had it. The cleanup gives the page back.
  useLayoutEffect(() => {
    const giveBack = takePage(dialog.current!, returnFocusTo)
    focus(nameField.current)
    return giveBack
  }, [returnFocusTo])

  // What has the focus is disabled while something runs, and would lose it to the page.
  const lastWork = useRef(phase)
  // From `idle` to `picking` the dialog itself takes the focus; back at `idle` it goes to the
  // source button, or to the create button after `creating`. On the first run both phases are
  // `idle`, so the name field keeps it.
  useLayoutEffect(() => {
    if (phase !== 'idle') focus(dialog.current)
    else if (lastWork.current !== 'idle') focus((lastWork.current === 'creating' ? createButton : source).current)
    // Set last, because the branch above needs the previous phase.
    lastWork.current = phase
  }, [phase])

  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (canCreate && !isComposing.current) void draft.create()
  }
  const press = (event: KeyboardEvent) => {
    // Escape also takes back what an input method is composing.
    if (event.key === 'Escape' && !busy && !event.nativeEvent.isComposing) {
      event.preventDefault()
      finish()
    }
    if (event.key === 'Tab') keepFocusInside(event, dialog.current!)
  }
  // When press and release hit different elements, the browser sends the click to their common
  // ancestor. A selection that starts in the name field and ends outside thus arrives with the
  // overlay as its target.
  const clickBeside = ({ target, currentTarget }: MouseEvent) => {
    // A user who selects text with the pointer may let go of it outside.
    if (target === currentTarget && !pressedInside.current) cancel()
    // Reset, so the next click is judged by its own press.
    pressedInside.current = false
  }
  // The page behind would take files for something to send.
  const keepFiles = (event: DragEvent) => {
    if (!hasFilePayload(event.dataTransfer)) return
    event.stopPropagation()
    // A drag over the source button bubbles up to here already handled. Going on would overwrite
    // its `copy` effect with `none` and refuse the drop.
    if (event.isDefaultPrevented()) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  }
  const dragOver = (event: DragEvent) => {
    if (!hasFilePayload(event.dataTransfer)) return
    event.preventDefault()
    // The browser withholds the files' data during a drag, so this can only rule out what is
    // plainly wrong. `draft.drop` gets the actual transfer.
    const isAcceptable = !busy && mayContainSingleDroppedDirectory(event.dataTransfer)
    event.dataTransfer.dropEffect = isAcceptable ? 'copy' : 'none'
    setDrag(isAcceptable ? 'acceptable' : 'rejected')
  }
  const drop = (event: DragEvent) => {
    if (!hasFilePayload(event.dataTransfer)) return
    event.preventDefault()
    setDrag('idle')
    // Handed over within the event, since the transfer can no longer be read once the handler has
    // returned.
    if (!busy) draft.drop(event.dataTransfer)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: Escape and two buttons do the same
    <div
      className="kvrDesktopProjectOverlay"
      data-kvr-workspace-folder-drop-target=""
      onPointerDown={({ target, currentTarget }) => {
        // False only for a press on the overlay itself.
        pressedInside.current = target !== currentTarget
      }}
      onClick={clickBeside}
      onDragEnter={keepFiles}
      onDragOver={keepFiles}
      onDrop={keepFiles}
    >
      <div
        ref={dialog}
        className="kvrDesktopProjectDialog"
        role="dialog"
        lang="zh-CN"
        aria-modal="true"
        aria-labelledby="kvrDesktopProjectTitle"
        aria-busy={phase === 'creating'}
        tabIndex={-1}
        onKeyDown={press}
      >
        <header>
          <h2 id="kvrDesktopProjectTitle">创建项目</h2>
          <button type="button" className="kvr-icon-button" aria-label="关闭" disabled={busy} onClick={cancel}>
            <X size={16} aria-hidden />
          </button>
        </header>
        <form onSubmit={submit}>
          <div className="kvrDesktopProjectNameBox">
            <Folder size={18} aria-hidden />
            <input
              ref={nameField}
              id="kvrDesktopProjectName"
              aria-label="项目名称"
              placeholder="项目名称"
              autoComplete="off"
              spellCheck={false}
              value={title}
              disabled={busy}
              onChange={({ target }) => draft.rename(target.value)}
              onCompositionStart={() => {
                isComposing.current = true
              }}
              onCompositionEnd={() => {
                isComposing.current = false
              }}
            />
          </div>
          <span className="kvrDesktopProjectLabel">源文件夹</span>
          <button
            ref={source}
            type="button"
            className="kvrDesktopProjectSource"
            data-drag={drag}
            disabled={busy}
            onClick={() => void draft.pick()}
            onDragOver={dragOver}
            onDragLeave={({ currentTarget, relatedTarget }) => {
              // Also fires when the pointer moves onto the icon or text within the button, which
              // is no leaving. Outside the window `relatedTarget` is null, which `contains`
              // answers with false.
              if (currentTarget.contains(relatedTarget as Node | null)) return
              // This also comes in place of a drop that was refused.
              if (drag === 'rejected' && !busy) draft.refuse()
              setDrag('idle')
            }}
            onDragEnd={() => setDrag('idle')}
            onDrop={drop}
          >
            <FolderPlus size={22} aria-hidden />
            {directory ? (
              <>
                <strong>{directory.name}</strong>
                <span>{directory.path}</span>
              </>
            ) : (
              <span>添加 Velquarin 可读取和编辑的文件夹</span>
            )}
          </button>
          <p
            className="kvrDesktopProjectFeedback"
            role={failure === undefined ? 'status' : 'alert'}
            aria-live={failure === undefined ? 'polite' : 'assertive'}
          >
            {WORK[phase] ?? DRAG[drag] ?? failure}
          </p>
          <footer>
            <Button disabled={busy} onClick={cancel}>
              取消
            </Button>
            <Button
              ref={createButton}
              type="submit"
              look="primary"
              className="kvrDesktopProjectCreate"
              disabled={!canCreate}
            >
              {phase === 'creating' ? '正在创建…' : '创建项目'}
            </Button>
          </footer>
        </form>
      </div>
    </div>
  )
}

/**
 * `creating` has no entry, because the create button shows that text. A phase without one lets the
 * drag hint through, and after it the failure.
 */
const WORK: Readonly<Record<string, string>> = {
  picking: '正在打开系统文件夹选择器…',
  validating: '正在验证文件夹…',
}

/**
 * Without an entry for `idle`, an earlier failure shows again as soon as the drag ends.
 */
const DRAG: Readonly<Record<string, string>> = {
  acceptable: '松开以选择此文件夹',
  rejected: '请只拖入一个本机文件夹',
}

/** Nothing beside the dialog can be used until the answer is called, which also gives the focus back. */
function takePage(dialog: HTMLElement, returnFocusTo?: HTMLElement | null): () => void {
  // Read before anything becomes inert, because an element loses the focus when it does.
  const focused = returnFocusTo ?? (document.activeElement as HTMLElement | null)
  // Inertness covers descendants, so the body's children are enough. The one that holds the dialog
  // must be left out, or the dialog would be unusable too.
  const others = [...document.body.children].filter((element) => !element.contains(dialog)) as HTMLElement[]
  // Remembered one by one, so an element that was inert before stays so afterwards.
  const before = others.map((element) => element.inert)
  for (const element of others) element.inert = true
  return () => {
    for (const [index, element] of others.entries()) element.inert = before[index]!
    // Comes after inertness is lifted, since an inert element cannot take the focus. The element
    // may have left the page meanwhile.
    if (focused?.isConnected) focus(focused)
  }
}

/**
 * Steps in only at the ends: Tab on the last control goes to the first, Shift+Tab on the first to
 * the last. In between the browser moves the focus itself.
 */
function keepFocusInside(event: KeyboardEvent, dialog: HTMLElement): void {
  const elements = focusableElements(dialog)
  const [from, to] = event.shiftKey ? [elements[0], elements.at(-1)] : [elements.at(-1), elements[0]]
  // With no usable control, as while work runs, Tab is always stopped and the dialog keeps the
  // focus.
  if (elements.length && document.activeElement !== from) return
  event.preventDefault()
  focus(to ?? dialog)
}

/**
 * Results come in document order, whatever the order of the selectors, so first and last match the
 * Tab order as long as no positive `tabindex` is used. The root itself is not among them.
 */
export function focusableElements(root: HTMLElement): HTMLElement[] {
  const controls = ['button', 'input', 'select', 'textarea'].map((name) => `${name}:enabled`)
  const found = root.querySelectorAll<HTMLElement>([...controls, 'a[href]', '[tabindex]:not([tabindex="-1"])'].join())
  // The option also drops elements with `visibility: hidden`, which the plain check would let
  // through.
  return [...found].filter((element) => element.checkVisibility({ visibilityProperty: true }))
}

/**
 * Keeps the page from jumping when the focus moves; null is ignored.
 */
function focus(element: HTMLElement | null): void {
  element?.focus({ preventScroll: true })
}
