import type { RefObject } from 'react'
import { useLayoutEffect, useRef } from 'react'
import { COVERED } from './covered-page.ts'

interface ModalEntry {
  root: HTMLElement
  close(): void
  busy(): boolean
  /** What had the focus when the dialog came. */
  restore: Element | null
  /** Takes the focus instead when that has gone. */
  fallback(): Element | null | undefined
}

interface ModalStack {
  entries: ModalEntry[]
  undo: (() => void)[]
}

declare global {
  /** Every script of the page that has dialogs joins it: the last entry has the keyboard and the focus. */
  var __vlqWorkspaceModalStack: ModalStack | undefined
}

export interface WorkspaceModal {
  open: boolean
  rootRef: RefObject<HTMLElement | null>
  onClose(): void
  /** Escape closes nothing. */
  busy?: boolean
  /** With each new value the first control gets the focus again. */
  focusKey?: unknown
  restoreFocusFallback?(): Element | null | undefined
  initialFocusRef?: RefObject<HTMLElement | null>
  /** Keeps the dialog open by preventing the event's default action. */
  onEscapeKeyDown?(event: KeyboardEvent): void
}

/** While the dialog is open, nothing else on the page can be used, unless another one opens above it. */
export function useWorkspaceModal(options: WorkspaceModal): void
export function useWorkspaceModal(rootRef: WorkspaceModal['rootRef'], close?: () => void, disabled?: boolean): void
export function useWorkspaceModal(
  given: WorkspaceModal | WorkspaceModal['rootRef'],
  close = () => {},
  disabled = false,
): void {
  const options: WorkspaceModal =
    'rootRef' in given ? given : { open: true, rootRef: given, onClose: close, busy: disabled }
  const { open, rootRef, focusKey } = options
  const latest = useRef(options)
  useLayoutEffect(() => {
    latest.current = options
  })
  useLayoutEffect(() => (open && rootRef.current ? attach(rootRef.current, latest) : undefined), [open, rootRef])
  useLayoutEffect(() => {
    const root = rootRef.current
    if (open && focusKey !== undefined && root && root === state().entries.at(-1)?.root) focusFirst(root, latest)
  }, [focusKey, open, rootRef])
}

type Latest = RefObject<WorkspaceModal>

function attach(root: HTMLElement, latest: Latest): () => void {
  const { entries } = state()
  const entry: ModalEntry = {
    root,
    close: () => latest.current.onClose(),
    busy: () => latest.current.busy === true,
    restore: document.activeElement,
    fallback: () => latest.current.restoreFocusFallback?.(),
  }
  const isTop = () => entries.at(-1) === entry
  entries.push(entry)
  reconcileModal()
  focusFirst(root, latest)

  const press = (event: KeyboardEvent) => {
    // Escape also takes back what an input method is composing.
    if (!isTop() || event.isComposing) return
    if (event.key === 'Tab') keepInside(event, root)
    if (event.key !== 'Escape') return
    latest.current.onEscapeKeyDown?.(event)
    event.stopImmediatePropagation()
    if (event.defaultPrevented) return
    event.preventDefault()
    if (!entry.busy()) entry.close()
  }
  const takeBack = ({ target }: FocusEvent) => {
    if (isTop() && !root.contains(target as Node)) (controls(root)[0] ?? root).focus()
  }
  document.addEventListener('keydown', press, true)
  document.addEventListener('focusin', takeBack, true)
  return () => {
    document.removeEventListener('keydown', press, true)
    document.removeEventListener('focusin', takeBack, true)
    const wasTop = isTop()
    entries.splice(entries.indexOf(entry), 1)
    reconcileModal()
    if (!wasTop) return
    restoreModalFocus(entry)
    // Whatever removes the dialog may still take the focus away with it.
    queueMicrotask(() => restoreModalFocus(entry, true))
    requestAnimationFrame(() => restoreModalFocus(entry, true))
  }
}

/** Leaves only the topmost dialog to the user, and the whole page when there is none. */
export function reconcileModal(): void {
  const { entries, undo } = state()
  for (const step of undo.splice(0).reverse()) step()
  const top = entries.at(-1)
  if (!top) return
  for (let branch: Element = top.root; branch.parentElement; branch = branch.parentElement) {
    for (const element of branch.parentElement.children) {
      if (element !== branch && element instanceof HTMLElement && !element.matches(LEFT_ALONE)) undo.push(hide(element))
    }
  }
  const scrolling = new Set([document.body, ...document.querySelectorAll<HTMLElement>('[data-workspace-scroll]')])
  for (const element of scrolling) undo.push(freeze(element))
}

const LEFT_ALONE = '[data-modal-backdrop], style, script, link'

function hide(element: HTMLElement): () => void {
  const { inert } = element
  const ariaHidden = element.hasAttribute(COVERED) ? null : element.ariaHidden
  element.inert = true
  element.ariaHidden = 'true'
  return () => Object.assign(element, { inert, ariaHidden })
}

function freeze(element: HTMLElement): () => void {
  const { scrollTop } = element
  const { overflow } = element.style
  element.style.overflow = 'hidden'
  return () => {
    element.style.overflow = overflow
    element.scrollTop = scrollTop
  }
}

/** Gives the focus back, or leaves it to somebody else on the page who has taken it meanwhile. */
export function restoreModalFocus({ root, restore, fallback }: ModalEntry, preserveExplicitFocus = false): void {
  const focused = document.activeElement
  const isTaken = focused !== document.body && canReceiveRestoredFocus(focused) && !root.contains(focused)
  if (preserveExplicitFocus && isTaken) return
  const target = restore !== document.body && canReceiveRestoredFocus(restore) ? restore : fallback()
  if (canReceiveRestoredFocus(target)) target.focus()
}

function focusFirst(root: HTMLElement, { current: { initialFocusRef } }: Latest): void {
  const marked = root.querySelector<HTMLElement>('[data-modal-initial-focus]')
  const first = initialFocusRef?.current ?? marked ?? controls(root)[0] ?? root
  first.focus()
}

/** Leads from the last control to the first and back. */
export function keepInside(event: Pick<KeyboardEvent, 'shiftKey' | 'preventDefault'>, root: HTMLElement): void {
  // Of tabs, Tab reaches one.
  const inside = controls(root).filter(({ tabIndex }) => tabIndex >= 0)
  const at = inside.indexOf(document.activeElement as HTMLElement)
  const [edge, next] = event.shiftKey ? [0, inside.at(-1)] : [inside.length - 1, inside[0]]
  if (at !== edge && at !== -1) return
  event.preventDefault()
  ;(next ?? root).focus()
}

function state(): ModalStack {
  globalThis.__vlqWorkspaceModalStack ??= { entries: [], undo: [] }
  return globalThis.__vlqWorkspaceModalStack
}

const CONTROLS = ':is(button, input, select, textarea):enabled, a[href], [tabindex]:not([tabindex="-1"], :disabled)'
const UNREACHABLE = '[inert], [hidden], [aria-hidden="true"]'

function controls(root: HTMLElement): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (element) => element.ariaDisabled !== 'true' && !element.closest(UNREACHABLE),
  )
}

function canReceiveRestoredFocus(target: Element | null | undefined): target is HTMLElement {
  return Boolean(target?.isConnected && !target.closest(UNREACHABLE) && !target.matches('button:disabled'))
}
