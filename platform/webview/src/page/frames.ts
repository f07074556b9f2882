/*
 * Keeps the frames of a page as a tree, in step with what the browser reports. Frames are found by
 * id in a map and linked through parent and children, and attaching or detaching one changes both
 * together. The main frame exists from the start, but can be found by id only after begin.
 */
import type { Frame } from '../contract.ts'
import { fromBrowser } from './private-address.ts'

export class PageFrame implements Frame {
  id: string
  name = ''
  url = ''
  detached = false
  /** The document that is on its way, and may be here already. */
  next: string | undefined
  failed = false
  readonly parent: PageFrame | undefined
  readonly children: PageFrame[] = []

  constructor(id: string, parent?: PageFrame) {
    this.id = id
    this.parent = parent
  }

  get isMain(): boolean {
    return !this.parent
  }
}

interface FrameDocument {
  id: string
  loaderId: string
  parentId?: string
  name?: string
  url: string
  urlFragment?: string
  unreachableUrl?: string
}

/** The frames of one page, whichever of the browser's processes draws them. */
export class FrameTree {
  readonly main = new PageFrame('')
  /** Frames whose next document a link, a script or a form asked for, and the frame that held it. */
  readonly requested = new Map<string, PageFrame>()
  readonly #frames = new Map<string, PageFrame>()

  begin(mainId: string) {
    this.main.id = mainId
    this.#frames.set(mainId, this.main)
  }

  find(id: string | undefined): PageFrame | undefined {
    return id === undefined ? undefined : this.#frames.get(id)
  }

  attached(id: string, parentId: string): PageFrame {
    const known = this.#frames.get(id)
    // A frame that is announced twice stays the same object, so references to it remain valid.
    if (known) return known
    const parent = this.#frames.get(parentId) ?? this.main
    const frame = new PageFrame(id, parent)
    parent.children.push(frame)
    this.#frames.set(id, frame)
    return frame
  }

  navigated(document: FrameDocument): PageFrame {
    // A child frame that hasn't been announced yet is attached here, and a document without a
    // parent falls back to the main frame.
    const frame = document.parentId
      ? this.attached(document.id, document.parentId)
      : (this.find(document.id) ?? this.main)
    frame.name = document.name ?? frame.name
    // After a failed load the frame shows an error page, so the address that couldn't be reached
    // is noted instead.
    frame.url = fromBrowser(document.unreachableUrl ?? document.url + (document.urlFragment ?? ''))
    frame.failed = document.unreachableUrl !== undefined
    // If a later document is on its way already, its id differs and next stays set.
    if (frame.next === document.loaderId) frame.next = undefined
    // Iterates over a copy, because detached removes each child from this very array and the loop
    // would otherwise skip every second one.
    for (const child of [...frame.children]) this.detached(child.id)
    return frame
  }

  detached(id: string) {
    const frame = this.#frames.get(id)
    // The main frame has no parent and is never removed; unknown ids are ignored.
    if (!frame?.parent) return
    for (const child of [...frame.children]) this.detached(child.id)
    frame.detached = true
    frame.parent.children.splice(frame.parent.children.indexOf(frame), 1)
    this.#frames.delete(id)
  }
}
