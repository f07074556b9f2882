/*
 * Tells what a click or a key would reach in the page, at little cost while nothing has changed.
 * Capturing listeners collect the trusted input since the last probe, and probe weighs it against
 * the focus, the last snapshot and a checkpoint to choose between a heartbeat and a sample. A
 * sample waits for a frame and then measures through snapshotOf, which names elements with hit and
 * dialogAt. One sample runs at a time, as a newer one makes the older give up. The listeners stay
 * on the window until dispose is called.
 */
import type {
  DialogId,
  InteractionNoFrame,
  InteractionSnapshot,
  SeenInput,
  TargetType,
} from '../interaction-contract.ts'
import { backdropOwners, dialogSelectors, isBlocker, isBlocking } from '../interaction-contract.ts'

const CHECKPOINT_MS = 60_000
/**
 * How long a sample may wait for its frame. A page that is not being drawn may get none, and the
 * caller would otherwise wait without end.
 */
const SAMPLE_MS = 750
/** Of the viewport's width and height. */
const LAYER_SHARE = 0.8

const DIALOG =
  'dialog[open], [role="dialog"], [role="alertdialog"], [role="menu"], [aria-modal="true"], [popover]:popover-open'
/**
 * The last selector finds a hidden sibling that comes before a modal one under the same
 * presentation element.
 */
const BACKDROP = [
  '[data-modal-backdrop]',
  ...Object.keys(backdropOwners),
  '[role="presentation"] > [aria-hidden="true"]:has(~ [aria-modal="true"])',
].join()
const FIELD = 'input, textarea, select, [contenteditable="true"], [role="textbox"]'
const CONTROL = 'button, a[href], [role="button"]'
const FRAME = '.kvrDesktopFrame'

/**
 * Shared as the empty state, so the listeners replace the object through a spread and do not write
 * into it.
 */
const NO_INPUT: SeenInput = { lastPointer: 'none', lastPointerDialog: null, keyDown: false }

export interface InteractionSampler {
  /**
   * Tells what a click or a key would reach, unless nothing hints at anything new. The caller says which input the
   * window received since the last time, and whether it insists.
   */
  probe(
    nativeClick?: boolean,
    nativeKey?: boolean,
    force?: boolean,
  ): 'heartbeat' | Promise<InteractionSnapshot | InteractionNoFrame>
  dispose(): void
}

/** Watches what the user does, and looks at the page only when it may be in the way. */
export function createInteractionSampler(document: Document): InteractionSampler {
  const view = document.defaultView!
  let seen = NO_INPUT
  let focus: Element | null = null
  let nextCheckpoint = 0
  let wasBlocking = false
  // Ends the sample under way, and does nothing when there is none.
  let giveUp = () => {}

  const onPointerDown = ({ isTrusted, target }: Event) => {
    if (!isTrusted || !(target instanceof Element)) return
    seen = { ...seen, lastPointer: hit(target, document), lastPointerDialog: dialogAt(target) }
  }
  const onKeyDown = ({ isTrusted, target }: Event) => {
    if (isTrusted && target instanceof Element) seen = { ...seen, keyDown: true }
  }
  // Before anything of the page could stop them.
  view.addEventListener('pointerdown', onPointerDown, { capture: true, passive: true })
  view.addEventListener('keydown', onKeyDown, { capture: true, passive: true })

  /** After a paint, so that what the user sees is what is measured. */
  const sample = (input: SeenInput) =>
    new Promise<InteractionSnapshot | InteractionNoFrame>((resolve) => {
      let frame = 0
      let timer = 0
      // Called without a snapshot by the deadline, by giveUp and after a failed measurement; the
      // answer is then no-frame. The checkpoint goes back to zero in that case, so the next probe
      // samples again.
      const finish = (snapshot?: InteractionSnapshot) => {
        view.cancelAnimationFrame(frame)
        view.clearTimeout(timer)
        view.clearTimeout(deadline)
        giveUp = () => {}
        if (snapshot) wasBlocking = isBlocking(snapshot)
        else nextCheckpoint = 0
        resolve(snapshot ?? { kind: 'no-frame', ...input })
      }
      const measure = () => {
        try {
          finish(snapshotOf(document, input))
        } catch {
          finish()
        }
      }
      const deadline = view.setTimeout(finish, SAMPLE_MS)
      frame = view.requestAnimationFrame(() => {
        // The frame callback runs before the paint, so the measurement is put off to a task after
        // it.
        timer = view.setTimeout(measure)
      })
      giveUp = finish
    })

  return {
    probe(nativeClick = false, nativeKey = false, force = false) {
      const { activeElement } = document
      const input = seen
      const { lastPointer, lastPointerDialog, keyDown } = input
      // Besides the checkpoint and a moved focus, a mismatch counts: the window received a click
      // or a key that the page did not see. A key that did arrive matters only if the last
      // snapshot was blocking.
      const isNeeded =
        force ||
        performance.now() >= nextCheckpoint ||
        activeElement !== focus ||
        lastPointerDialog !== null ||
        isBlocker(lastPointer) ||
        (keyDown && wasBlocking) ||
        (nativeClick && lastPointer === 'none') ||
        (nativeKey && !keyDown)
      // Focus and input are taken over even for a heartbeat, so each probe judges only what came
      // since the one before.
      focus = activeElement
      seen = NO_INPUT
      if (!isNeeded) return 'heartbeat'
      // Has to come before the checkpoint is set, since giving up resets it to zero.
      giveUp()
      nextCheckpoint = performance.now() + CHECKPOINT_MS
      return sample(input)
    },
    dispose() {
      // A sample still waiting resolves as no-frame, so its caller is not left hanging.
      giveUp()
      view.removeEventListener('pointerdown', onPointerDown, { capture: true })
      view.removeEventListener('keydown', onKeyDown, { capture: true })
    },
  }
}

/**
 * The order decides. Inert comes first because it switches off whatever lies inside, and a button
 * in a dialog is a control, with the dialog told separately by dialogAt. An icon in a button
 * counts as the button, while a field has to be the element itself.
 */
export function hit(element: Element | null, document: Document): TargetType {
  if (!element) return 'none'
  if (element.closest('[inert]')) return 'inert'
  if (element.matches(FIELD)) return 'field'
  if (element.closest(CONTROL)) return 'control'
  if (element.matches('iframe')) return 'iframe'
  if (element.closest(DIALOG)) return 'dialog'
  if (element.closest(BACKDROP)) return 'backdrop'
  return isInLayer(element, document) ? 'viewport-layer' : 'page'
}

/** The dialog that an element belongs to, also when it is only what dims the page behind it. */
export function dialogAt(element: Element | null): DialogId | null {
  const backdrop = element?.closest(BACKDROP)
  // Looks outward for a dialog first, then inside the backdrop, then beside it.
  const owner =
    element?.closest(DIALOG) ??
    backdrop?.querySelector(DIALOG) ??
    backdrop?.parentElement?.querySelector(':scope > [aria-modal="true"]')
  if (owner) return dialogName(owner)
  // A backdrop whose dialog is gone is still named, by the selector it matches.
  return Object.entries(backdropOwners).find(([selector]) => backdrop?.matches(selector))?.[1] ?? null
}

export function dialogName(dialog: Element): DialogId {
  // The first match wins, so the order of dialogSelectors settles the name of a dialog that fits
  // several.
  const known = Object.entries(dialogSelectors).find(([, selector]) => dialog.matches(selector))
  if (known) return known[0] as DialogId
  return dialog.role === 'menu' ? 'menu' : 'unknown-dialog'
}

function snapshotOf(document: Document, input: SeenInput): InteractionSnapshot {
  const { activeElement, body, documentElement } = document
  const view = document.defaultView!
  const frame = document.querySelector(FRAME)
  // Elements with pointer-events set to none are passed over here, as they are by a real click.
  const center = document.elementFromPoint(view.innerWidth / 2, view.innerHeight / 2)
  const centerDialog = dialogAt(center)
  const dialogs = [centerDialog, dialogAt(activeElement), input.lastPointerDialog]
  return {
    dialogs: [...new Set(dialogs.filter((dialog) => dialog !== null))],
    center: hit(center, document),
    centerDialog,
    ...input,
    focus: hit(activeElement, document),
    focusInDialog: !!activeElement?.closest(DIALOG),
    workspaceInert: !!(frame ?? body).closest('[inert]'),
    pointerDisabled: [documentElement, body, frame].some(
      (element) => element && view.getComputedStyle(element).pointerEvents === 'none',
    ),
  }
}

/** Whether the element lies in something that is laid over nearly the whole page. */
function isInLayer(element: Element, document: Document): boolean {
  const view = document.defaultView!
  const ends = [document.body, document.documentElement]
  // Climbs from the element towards the body, as the layer may be an ancestor. Reaching the app's
  // root or the desktop frame ends the search, for these fill the page themselves.
  for (let at: Element | null = element; at && !ends.includes(at as HTMLElement); at = at.parentElement) {
    if (at.matches(`#root, ${FRAME}`)) return false
    const { position, pointerEvents } = view.getComputedStyle(at)
    if (!['fixed', 'absolute'].includes(position) || pointerEvents === 'none') continue
    const { width, height } = at.getBoundingClientRect()
    // In a viewport of 1000 by 800 a layer needs at least 800 by 640, and both sides have to reach
    // it.
    if (width >= view.innerWidth * LAYER_SHARE && height >= view.innerHeight * LAYER_SHARE) return true
  }
  return false
}
