import type { PreviewRectangle } from './preview-capture-contract.ts'

/** In pixels of the host's page. */
export interface PreviewGeometry {
  /** What may be captured: the selection and some of what is around it. */
  rect: PreviewRectangle
  selected: PreviewRectangle
  /** From the preview's own pixels to those of the host's page. */
  scaleX: number
  scaleY: number
}

interface Edges {
  left: number
  top: number
  right: number
  bottom: number
}

interface Marker {
  id: string
  dirty: boolean
  observer: MutationObserver
  timer: number
}

/**
 * Finds where the selection is on the screen, and makes sure that the preview alone can be seen there. The first run
 * of a capture leaves a marker, by which the finishing one knows whether the page has changed in between.
 *
 * Runs inside the host's page, where it is sent as text: it may use nothing but its arguments and what a page offers.
 */
export function previewCaptureGeometry(id: string, target: PreviewRectangle, finish: boolean): PreviewGeometry {
  const page = globalThis as { __kvrPreviewCapture?: Marker }
  const CONTEXT = 48
  const MARKER_MS = 8000

  const fail = (code: string, occlusion?: string): never => {
    throw Object.assign(new Error(code), { occlusion })
  }
  const forget = (marker: Marker) => {
    marker.observer.disconnect()
    clearTimeout(marker.timer)
    if (page.__kvrPreviewCapture === marker) page.__kvrPreviewCapture = undefined
  }
  /** What an element leaves of what lies in it. */
  const cut = (box: Edges, element: Element, { display, overflowX, overflowY }: CSSStyleDeclaration): Edges => {
    const border = element.getBoundingClientRect()
    let { left, top, right, bottom } = box
    // Only what has a box of its own cuts anything off.
    const cuts = (overflow: string) => overflow !== 'visible' && !['inline', 'contents'].includes(display)
    if (cuts(overflowX)) [left, right] = [Math.max(left, border.left), Math.min(right, border.right)]
    if (cuts(overflowY)) [top, bottom] = [Math.max(top, border.top), Math.min(bottom, border.bottom)]
    return { left, top, right, bottom }
  }
  const generated = (element: Element) =>
    ['::before', '::after']
      .map((name) => getComputedStyle(element, name))
      .filter(({ content, display }) => content && !['none', 'normal'].includes(content) && display !== 'none')

  if (finish) {
    const marker = page.__kvrPreviewCapture
    const changed = marker?.id !== id || marker.dirty || marker.observer.takeRecords().length > 0
    if (marker?.id === id) forget(marker)
    if (changed) fail('HOST_CHANGED')
  }

  // ---- the preview, and the part of it that can be seen

  const found = document.querySelectorAll<HTMLIFrameElement>('iframe.kvrVisualEditorFrame[name="kvr-visual-editor"]')
  const frame = found[0]
  if (!frame || found.length > 1 || document.hidden || frame.dataset.visualCaptureId !== id)
    return fail('PREVIEW_UNAVAILABLE')
  if (!frame.clientWidth || !frame.clientHeight || document.querySelector(':modal, :popover-open'))
    fail('PREVIEW_UNAVAILABLE')

  const place = frame.getBoundingClientRect()
  const scaleX = place.width / frame.clientWidth
  const scaleY = place.height / frame.clientHeight
  const selected = {
    x: place.left + target.x * scaleX,
    y: place.top + target.y * scaleY,
    width: target.width * scaleX,
    height: target.height * scaleY,
  }
  let region: Edges = {
    left: Math.max(place.left, 0, selected.x - CONTEXT * scaleX),
    top: Math.max(place.top, 0, selected.y - CONTEXT * scaleY),
    right: Math.min(place.right, innerWidth, selected.x + selected.width + CONTEXT * scaleX),
    bottom: Math.min(place.bottom, innerHeight, selected.y + selected.height + CONTEXT * scaleY),
  }

  const ancestors = new Set<Element>()
  for (let element: Element | null = frame; element; element = element.parentElement) {
    ancestors.add(element)
    const style = getComputedStyle(element)
    const { visibility, display, opacity, filter } = style
    if (visibility !== 'visible' || display === 'none' || opacity !== '1' || filter !== 'none') fail('PREVIEW_HIDDEN')
    region = cut(region, element, style)
    if (generated(element).length) fail('ANCESTOR_OVERLAY')
  }
  const { left, top, right, bottom } = region
  const isOutside =
    selected.x >= right ||
    selected.y >= bottom ||
    selected.x + selected.width <= left ||
    selected.y + selected.height <= top
  if (right - left < 2 || bottom - top < 2 || isOutside) fail('SELECTION_OFFSCREEN')

  // ---- whatever else is there

  const intersects = (box: Edges) =>
    box.right > box.left &&
    box.bottom > box.top &&
    box.left < right &&
    box.right > left &&
    box.top < bottom &&
    box.bottom > top
  /** What can be seen of an element's box: a long line of code ends where its scroller does. */
  const shown = (box: Edges, element: Element): Edges => {
    let rest = box
    let { position } = getComputedStyle(element)
    for (let outer = element.parentElement; outer && outer !== document.body; outer = outer.parentElement) {
      const style = getComputedStyle(outer)
      // Whatever is positioned can leave the elements that it isn't positioned in.
      if (position === 'fixed' || (position === 'absolute' && style.position === 'static')) continue
      position = style.position
      // With a margin it shows some of what lies outside.
      if (style.overflowClipMargin === '0px') rest = cut(rest, outer, style)
    }
    return rest
  }

  for (const { playState, effect } of document.getAnimations()) {
    const moved = playState === 'running' && effect instanceof KeyframeEffect ? effect.target : null
    if (moved && (ancestors.has(moved) || intersects(moved.getBoundingClientRect()))) fail('HOST_ANIMATING')
  }

  const occluded = (kind: string, { tagName, classList }: Element) => {
    const label = [tagName.toLowerCase(), ...[...classList].slice(0, 3)].join('.')
    fail('PREVIEW_OCCLUDED', `${kind}:${label.replace(/[^A-Za-z0-9_.-]/g, '').slice(0, 160)}`)
  }
  /** The host keeps empty sheets over its content, and handles at its edges, that show something only at times. */
  const isEmptySheet = (element: Element, style: CSSStyleDeclaration) =>
    (element.matches('[data-shell-overlay], .kvr-frame-handle:is([data-side=sidebar], [data-side=rightbar])') ||
      (element.matches('[data-sidebar-right-panel] div') && style.pointerEvents === 'none')) &&
    ['transparent', 'rgba(0, 0, 0, 0)'].includes(style.backgroundColor) &&
    [style.backgroundImage, style.boxShadow, style.filter, style.backdropFilter, style.outlineStyle].every(
      (value) => value === 'none',
    ) &&
    ['top', 'right', 'bottom', 'left'].every(
      (side) =>
        style.getPropertyValue(`border-${side}-style`) === 'none' ||
        style.getPropertyValue(`border-${side}-width`) === '0px',
    ) &&
    ![...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim())

  const candidates: { element: HTMLElement; boxes: Edges[] }[] = []
  for (const element of document.querySelectorAll<HTMLElement>('*')) {
    if (ancestors.has(element)) continue
    const boxes = [...element.getClientRects()]
      .filter(intersects)
      .map((box) => shown(box, element))
      .filter(intersects)
    if (!boxes.length) continue
    const style = getComputedStyle(element)
    const isSeen = style.visibility === 'visible' && style.display !== 'none'
    if (!isSeen || !element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    if (generated(element).some(({ visibility, opacity }) => visibility === 'visible' && opacity !== '0'))
      occluded('pseudo', element)
    if (!isEmptySheet(element, style)) candidates.push({ element, boxes })
  }

  const restore: (() => void)[] = []
  try {
    // What lets clicks through can be seen all the same, and only what takes them is found at a point: of a drawing,
    // the whole of its box.
    for (const { element } of candidates) {
      const before = element.getAttribute('style')
      restore.push(() => (before === null ? element.removeAttribute('style') : element.setAttribute('style', before)))
      element.style.setProperty('pointer-events', 'bounding-box', 'important')
    }
    for (const { element, boxes } of candidates)
      for (const box of boxes) {
        const x = (Math.max(left, box.left) + Math.min(right, box.right)) / 2
        const y = (Math.max(top, box.top) + Math.min(bottom, box.bottom)) / 2
        const stack = document.elementsFromPoint(x, y)
        const [above, below] = [stack.indexOf(element), stack.indexOf(frame)]
        if (above < 0 || below < 0) occluded('unproven', element)
        if (above < below) occluded('front', element)
      }
  } finally {
    for (const undo of restore.reverse()) undo()
  }

  if (!finish) {
    if (page.__kvrPreviewCapture) forget(page.__kvrPreviewCapture)
    const marker: Marker = {
      id,
      dirty: false,
      observer: new MutationObserver(() => {
        marker.dirty = true
      }),
      timer: window.setTimeout(() => forget(marker), MARKER_MS),
    }
    const everything = { attributes: true, characterData: true, childList: true, subtree: true }
    marker.observer.observe(document.documentElement, everything)
    page.__kvrPreviewCapture = marker
  }
  return { rect: { x: left, y: top, width: right - left, height: bottom - top }, selected, scaleX, scaleY }
}
