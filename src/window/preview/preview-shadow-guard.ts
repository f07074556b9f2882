/*
 * Watches a page through the browser's debugging protocol and confirms, when asked, that its one
 * preview frame shows the expected origin and route and holds no closed shadow root. Creating the
 * guard starts listening and attaches the debugger, and a check then reads the document trees.
 * Events that arrive between or during checks set one shared flag, which makes later confirmations
 * throw. The owner disposes of the guard after its last check.
 */
import type { Page } from 'desktop-webview'
import { withinTime } from '../../common/within-time.ts'
import type { PreviewCaptureRequest } from './preview-capture-contract.ts'

const CHECK_MS = 1000
const MAX_NODES = 50_000
const UNVERIFIED = 'PRIVATE_CONTENT_UNVERIFIED'

/** A node as the browser's protocol tells of it. */
interface DomNode {
  nodeName: string
  attributes?: string[]
  frameId?: string
  documentURL?: string
  shadowRootType?: 'author' | 'closed' | 'open' | 'user-agent'
  children?: DomNode[]
  shadowRoots?: DomNode[]
  contentDocument?: DomNode
}

export interface PreviewShadowGuard {
  /** Rejects unless the preview shows the page that is meant, and its caller could see all that needs a mask. */
  check(request: PreviewCaptureRequest): Promise<void>
  dispose(): void
}

/** Looks into the previewed page from outside, where no script of its own can lie. One change fails every later check. */
export function createPreviewShadowGuard({ debugger: client }: Page): PreviewShadowGuard {
  if (client.attached) throw new Error(UNVERIFIED)
  let changed = false
  /** The preview's frame, and the session of its own process when it has one. */
  let frameId: string | undefined
  let frameSession: string | undefined
  const change = () => {
    changed = true
  }
  // Listening starts before attaching, so that no early event is missed.
  const releases = [
    client.on('message', ({ method, params }) => {
      const closed = method === 'DOM.shadowRootPushed' && (params.root as DomNode).shadowRootType === 'closed'
      const lost = method === 'Target.detachedFromTarget' && params.sessionId === frameSession
      if (closed || lost || method === 'DOM.documentUpdated') change()
    }),
    client.on('detached', change),
  ]
  const attached = client.attach()
  // Keeps a failed attachment from going unhandled when no check awaits it.
  attached.catch(change)

  const confirm = (holds: boolean) => {
    if (!holds || changed) throw new Error(UNVERIFIED)
  }
  const ask = async (method: string, parameters?: Record<string, unknown>, sessionId?: string) => {
    // Confirmed on both sides of the wait, since a change can arrive before the answer does.
    confirm(true)
    const answer = await client.send(method, parameters, sessionId)
    confirm(true)
    return answer
  }
  const documentOf = async (sessionId?: string): Promise<DomNode> => {
    await ask('DOM.enable', {}, sessionId)
    const { root } = await ask('DOM.getDocument', { depth: -1, pierce: true }, sessionId)
    confirm(root.nodeName === '#document')
    return root
  }
  const nodesOf = (root: DomNode): DomNode[] => {
    const nodes = [root]
    // The list grows while it is read.
    for (const { children = [], shadowRoots = [] } of nodes) {
      // A frame's contentDocument is not followed, so the list stops at the frame's border.
      nodes.push(...shadowRoots, ...children)
      confirm(nodes.length <= MAX_NODES)
    }
    return nodes
  }

  const check = async ({ origin, route }: PreviewCaptureRequest): Promise<true> => {
    await attached
    const frames = nodesOf(await documentOf()).filter(isPreviewFrame)
    const [frame] = frames
    // The first check takes the frame id it finds; later ones must find the same.
    confirm(frames.length === 1 && !!frame?.frameId && (frameId ?? frame.frameId) === frame.frameId)
    frameId = frame!.frameId!
    let shown = frame!.contentDocument
    if (!shown) {
      // Without a contentDocument the frame is reached as a target of its own, and its session is
      // kept for the next check.
      frameSession ??= (await ask('Target.attachToTarget', { targetId: frameId, flatten: true })).sessionId
      shown = await documentOf(frameSession)
    }
    const address = URL.parse(shown.documentURL ?? '')
    confirm(shown.nodeName === '#document' && address?.origin === origin && address.pathname === route)
    confirm(nodesOf(shown).every(({ shadowRootType }) => shadowRootType !== 'closed'))
    return true
  }

  return {
    check: async (request) => {
      // A finished check gives true, which tells it from one that ran out of time.
      if (await withinTime(check(request), CHECK_MS)) return
      change()
      throw new Error(UNVERIFIED)
    },
    dispose: () => {
      for (const release of releases) release()
      client.detach()
    },
  }
}

function isPreviewFrame({ nodeName, attributes = [] }: DomNode): boolean {
  // Names and values alternate in the list: name, a, class, b becomes name with a, and class with
  // b.
  const named = new Map(attributes.flatMap((word, at) => (at % 2 ? [] : [[word, attributes[at + 1]!]])))
  const classes = (named.get('class') ?? '').split(/\s+/)
  return nodeName === 'IFRAME' && named.get('name') === 'kvr-visual-editor' && classes.includes('kvrVisualEditorFrame')
}
