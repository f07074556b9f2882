/*
 * Keeps a line open between the main process and a script world that is set up in the frames of a
 * page. `enter` registers the scripts for later documents and listens for their contexts; messages
 * from any known frame are read piece by piece and handed on. The other direction goes to the main
 * frame alone: `speak`, `call`, extensions and key interceptors all end in `#evaluate`, which uses
 * the context held in `#main`. Extensions and interceptors are kept as source text, so that they
 * can be installed again in each new main document.
 */
import { randomUUID } from 'node:crypto'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { KeyPress, Release } from '../contract.ts'
import type { FrameTree, PageFrame } from './frames.ts'
import { PIECE_LENGTH, wire } from './wire.ts'
import type { WorldOptions } from './world.ts'
import { linkWorlds, refuseWindows, runtimeWorld } from './world.ts'

const WORLD = 'desktop'
const BINDING = '__desktopTell'
const HEAR = '__desktopHear'
const ANNOUNCEMENT = 'desktop-window-wanted'

/**
 * A view may cover just a part of its buffer, hence the offset and length.
 */
const { write, reader } = wire(PIECE_LENGTH, {
  write: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  read: (text) => new Uint8Array(Buffer.from(text, 'base64')),
})

export interface BridgeScript {
  source: string
  origin: string
}

/** The runtime's own script world in a page's frames, and the bridge script in the main one. */
export class WorldLink {
  readonly #frames: FrameTree
  readonly #hear: (frame: PageFrame, message: any[]) => void
  /**
   * `choose` is text that runs in the page; `act` stays here and is found again by the number.
   */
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
    // Each context has its own reader, so that pieces from two documents can't mix.
    const contexts = new Map<number, { frame: PageFrame; read(piece: string): any }>()
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = this.#frames.find(context.auxData?.frameId)
      if (context.name !== WORLD || !frame) return
      contexts.set(context.id, { frame, read: reader() })
      if (!frame.isMain) return
      this.#main = { session, contextId: context.id }
      // A new document knows nothing of what was installed in the last one.
      for (const name of this.#extensions.keys()) void this.#install(name)
      for (const id of this.#keys.keys()) void this.#intercept(id)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      contexts.delete(executionContextId)
      // The next document's context may already have taken the place; context numbers count per
      // session, so both must match.
      if (this.#main?.session === session && this.#main.contextId === executionContextId) this.#main = undefined
    })
    session.on('Runtime.executionContextsCleared', () => contexts.clear())
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const sender = contexts.get(executionContextId)
      const message = name === BINDING && sender?.read(payload)
      if (!sender || !message) return
      // A choice that arrives after its release finds no entry and is dropped.
      if (message[0] === 'choice') this.#keys.get(message[1])?.act(message[2])
      else this.#hear(sender.frame, message)
    })
    // Enabling also reports contexts that already exist, so the listeners above must come first.
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })

    const options: WorldOptions = {
      binding: BINDING,
      hear: HEAR,
      pieceLength: PIECE_LENGTH,
      announcement: ANNOUNCEMENT,
    }
    // Without a world name this runs among the page's own scripts.
    session.tell('Page.addScriptToEvaluateOnNewDocument', { source: `(${refuseWindows})('${ANNOUNCEMENT}')` })
    if (bridge) {
      const [toPage, fromPage, key] = [randomUUID(), randomUUID(), randomUUID()]
      options.bridge = { origin: bridge.origin, toPage, fromPage, key }
      this.#answerFilePaths(session, key)
      const source = `if (top === window && location.origin === ${JSON.stringify(bridge.origin)})
        (${linkWorlds})('${fromPage}', '${toPage}', 'page')`
      session.tell('Page.addScriptToEvaluateOnNewDocument', { source })
    }
    // Functions travel as text and can use nothing of this module but their arguments. The line
    // break before the last brace keeps a closing line comment in the bridge from swallowing it.
    const source = `if ((${runtimeWorld})(${JSON.stringify(options)}, ${linkWorlds}, ${wire})) {\n${bridge?.source ?? ''}\n}`
    await session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD })
  }

  /** Resolves when the page has heard it, or has gone. */
  async speak(...message: unknown[]): Promise<void> {
    // All pieces are sent in one go, in order and to the same context.
    await Promise.all(write(message).map((piece) => this.#evaluate(`${HEAR}(${JSON.stringify(piece)})`)))
  }

  extend(name: string, extension: (tell: any) => object) {
    this.#extensions.set(name, String(extension))
    void this.#install(name)
  }

  /** Extensions take plain values. */
  call(name: string, operation: string, values: unknown[]): Promise<void> {
    // JSON has no undefined: `[1, undefined, 'x']` becomes `1, undefined, "x"`.
    const listed = values.map((value) => JSON.stringify(value) ?? 'undefined').join(', ')
    return this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}].${operation}(${listed})`)
  }

  interceptKeys(choose: (key: KeyPress) => string | undefined, act: (choice: any) => void): Release {
    this.#lastKeys += 1
    const id = this.#lastKeys
    this.#keys.set(id, { choose: String(choose), act })
    void this.#intercept(id)
    return () => {
      // A second release does nothing, since the entry is gone.
      if (this.#keys.delete(id)) void this.#evaluate(`${HEAR}.interceptors.delete(${id})`)
    }
  }

  #install(name: string) {
    return this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}] = (${this.#extensions.get(name)})(${HEAR}.tell)`)
  }

  #intercept(id: number) {
    return this.#evaluate(`${HEAR}.interceptors.set(${id}, (${this.#keys.get(id)?.choose}))`)
  }

  async #evaluate(expression: string) {
    const { session, contextId } = this.#main ?? {}
    // Without a main context this resolves at once. A script's own exception comes back within the
    // answer, which isn't read.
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
        // The random key tells the bridge's stop from a `debugger` statement of any other script,
        // where `key` has another value or none.
        if ((await evaluate('key')).value === key) {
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
      // Reached after a failure too, or the page would stand still.
      session.tell('Debugger.resume')
    })
  }
}
