import { randomUUID } from 'node:crypto'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { KeyPress, Release } from '../contract.ts'
import type { FrameTree, PageFrame } from './frames.ts'
import { decode, encode, PIECE_LENGTH } from './wire.ts'
import type { WorldOptions } from './world.ts'
import { linkWorlds, refuseWindows, runtimeWorld } from './world.ts'

const WORLD = 'desktop'
const BINDING = '__desktopTell'
const HEAR = '__desktopHear'
const ANNOUNCEMENT = 'desktop-window-wanted'

export interface BridgeScript {
  source: string
  origin: string
}

/** The runtime's own script world in a page's frames, and the bridge script in the main one. */
export class WorldLink {
  readonly #frames: FrameTree
  readonly #hear: (frame: PageFrame, message: any[]) => void
  readonly #keys = new Map<number, { choose: string; act(choice: any): void }>()
  readonly #extensions = new Map<string, string>()
  #main: { session: ProtocolSession; contextId: number } | undefined
  #lastKeys = 0

  constructor(frames: FrameTree, hear: (frame: PageFrame, message: any[]) => void) {
    this.#frames = frames
    this.#hear = hear
  }

  /**
   * Prepares every later document of the session's frames. A page that is loaded before this has been answered
   * may go to another process and leave half of it behind.
   */
  async enter(session: ProtocolSession, bridge?: BridgeScript) {
    const contexts = new Map<number, PageFrame>()
    const pieces = new Map<number, string>()
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = this.#frames.find(context.auxData?.frameId)
      if (context.name !== WORLD || !frame) return
      contexts.set(context.id, frame)
      if (!frame.isMain) return
      this.#main = { session, contextId: context.id }
      for (const [name, source] of this.#extensions)
        void this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}] = (${source})(${HEAR}.tell)`)
      for (const [id, { choose }] of this.#keys) this.#evaluate(`${HEAR}.interceptors.set(${id}, (${choose}))`)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      contexts.delete(executionContextId)
      pieces.delete(executionContextId)
      if (this.#main?.session === session && this.#main.contextId === executionContextId) this.#main = undefined
    })
    session.on('Runtime.executionContextsCleared', () => contexts.clear())
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const frame = contexts.get(executionContextId)
      if (name !== BINDING || !frame) return
      const text = (pieces.get(executionContextId) ?? '') + payload.slice(1)
      if (payload[0] === '+') {
        pieces.set(executionContextId, text)
        return
      }
      pieces.delete(executionContextId)
      const [kind, ...message] = decode(text)
      if (kind === 'choice') this.#keys.get(message[0])?.act(message[1])
      else this.#hear(frame, [kind, ...message])
    })
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })

    const options: WorldOptions = {
      binding: BINDING,
      hear: HEAR,
      pieceLength: PIECE_LENGTH,
      announcement: ANNOUNCEMENT,
    }
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: `(${refuseWindows})('${ANNOUNCEMENT}')` })
    if (bridge) {
      const [toPage, fromPage, key] = [randomUUID(), randomUUID(), randomUUID()]
      options.bridge = { origin: bridge.origin, toPage, fromPage, key }
      this.#answerFilePaths(session, key)
      const source = `if (top === window && location.origin === ${JSON.stringify(bridge.origin)})
        (${linkWorlds})('${fromPage}', '${toPage}', 'page')`
      session.tell('Page.addScriptToEvaluateOnNewDocument', { source })
    }
    const source = `if ((${runtimeWorld})(${JSON.stringify(options)}, ${linkWorlds})) {\n${bridge?.source ?? ''}\n}`
    await session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD })
  }

  /** Resolves when the page has heard it, or has gone. */
  async speak(...message: unknown[]): Promise<void> {
    const text = encode(message)
    const pieces: string[] = []
    for (let at = 0; at < text.length; at += PIECE_LENGTH) {
      const end = at + PIECE_LENGTH
      pieces.push((end < text.length ? '+' : '.') + text.slice(at, end))
    }
    await Promise.all(pieces.map((piece) => this.#evaluate(`${HEAR}(${JSON.stringify(piece)})`)))
  }

  extend(name: string, extension: (tell: any) => object) {
    this.#extensions.set(name, String(extension))
    void this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}] = (${extension})(${HEAR}.tell)`)
  }

  /** Extensions take plain values. */
  call(name: string, operation: string, values: unknown[]): Promise<void> {
    const listed = values.map((value) => JSON.stringify(value) ?? 'undefined').join(', ')
    return this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}].${operation}(${listed})`)
  }

  interceptKeys(choose: (key: KeyPress) => string | undefined, act: (choice: any) => void): Release {
    this.#lastKeys += 1
    const id = this.#lastKeys
    this.#keys.set(id, { choose: String(choose), act })
    this.#evaluate(`${HEAR}.interceptors.set(${id}, (${choose}))`)
    return () => {
      if (this.#keys.delete(id)) this.#evaluate(`${HEAR}.interceptors.delete(${id})`)
    }
  }

  async #evaluate(expression: string) {
    const { session, contextId } = this.#main ?? {}
    await session?.send('Runtime.evaluate', { expression, contextId }).catch(() => undefined)
  }
  /**
   * A page may ask for a file's path and must have it at once. Its bridge stands still at a `debugger`
   * statement until the answer has been written into its variable.
   */
  #answerFilePaths(session: ProtocolSession, key: string) {
    session.on('Debugger.paused', async ({ callFrames: [frame] }) => {
      const evaluate = async (expression: string) =>
        (await session.send('Debugger.evaluateOnCallFrame', { callFrameId: frame.callFrameId, expression })).result
      try {
        if ((await evaluate('options.bridge.key')).value === key) {
          const { path } = await session.send('DOM.getFileInfo', { objectId: (await evaluate('file')).objectId })
          await evaluate(`answer = ${JSON.stringify(path)}`)
        } else {
          // Any script may stop. Only for somebody who debugs the page it stays so.
          const tools = await session.session().send('Target.getDevToolsTarget', { targetId: this.#frames.main.id })
          if (tools.targetId) return
        }
      } catch {
        // The file has gone with its page; the answer stays empty.
      }
      session.tell('Debugger.resume')
    })
  }
}
