import type { ProtocolSession } from '../../browser/protocol.ts'
import type { KeyPress, Release } from '../../contract.ts'
import type { FrameTree, PageFrame } from '../frames.ts'
import { applicationManners } from '../manners.ts'
import type { Heard } from './large-bytes.ts'
import { fetchBytes, messageReader, sendBytes, writeMessage } from './large-bytes.ts'
import { linkWorlds } from './linked-worlds.ts'
import { askBeforeRecording, printWhenTouched, refuseWindows } from './replaced-functions.ts'
import { PIECE_LENGTH, wire } from './wire.ts'
import type { WorldOptions } from './world.ts'
import { runtimeWorld } from './world.ts'

const WORLD = 'desktop'
const BINDING = '__desktopTell'
const HEAR = '__desktopHear'
const WINDOW_WANTED = 'desktop-window-wanted'
const RECORDING_WANTED = 'desktop-recording-wanted'

/** A frame's script world. */
interface Sender {
  frame: PageFrame
  read(piece: string): Heard | undefined
  /** While the bytes of a message of the bridge are fetched, those after it wait. */
  fetching?: Promise<void>
}

export interface BridgeScript {
  source: string
  origin: string
}

/** The runtime's own script world in a page's frames, and the bridge script in the main one. */
export class WorldLink {
  readonly #frames: FrameTree
  readonly #hear: (frame: PageFrame, message: any[]) => void
  readonly #keys = new Map<number, { interceptor: string; act(choice: any): void }>()
  readonly #extensions = new Map<string, string>()
  #main: { session: ProtocolSession; contextId: number } | undefined
  /** Settles when the last message with large bytes has been heard. */
  #sending: Promise<void> | undefined
  #lastKeys = 0

  constructor(frames: FrameTree, hear: (frame: PageFrame, message: any[]) => void) {
    this.#frames = frames
    this.#hear = hear
  }

  /**
   * Prepares every later document of the session's frames. A page that is loaded before this has been answered
   * may go to another process and leave half of it behind.
   */
  async enter(session: ProtocolSession, hasWindow: boolean, bridge?: BridgeScript) {
    const contexts = new Map<number, Sender>()
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const frame = this.#frames.find(context.auxData?.frameId)
      if (context.name !== WORLD || !frame) return
      contexts.set(context.id, { frame, read: messageReader() })
      if (!frame.isMain) return
      this.#main = { session, contextId: context.id }
      for (const name of this.#extensions.keys()) void this.#install(name)
      for (const id of this.#keys.keys()) void this.#intercept(id)
    })
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      contexts.delete(executionContextId)
      if (this.#main?.session === session && this.#main.contextId === executionContextId) this.#main = undefined
    })
    session.on('Runtime.executionContextsCleared', () => contexts.clear())
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const sender = contexts.get(executionContextId)
      const heard = name === BINDING && sender?.read(payload)
      if (!sender || !heard) return
      const { message, missing } = heard
      const waits = sender.fetching && ['call', 'send'].includes(message[0])
      if (message[0] === 'choice') this.#keys.get(message[1])?.act(message[2])
      else if (!missing.size && !waits) this.#hear(sender.frame, message)
      else {
        const fetched = Promise.all([
          sender.fetching,
          fetchBytes(heard, { hear: HEAR, session, contextId: executionContextId }),
        ]).then(
          () => this.#hear(sender.frame, message),
          (error) => void (message[0] === 'call' && this.speak('answer', message[1], String(error.message))),
        )
        sender.fetching = fetched
        void fetched.finally(() => {
          if (sender.fetching === fetched) sender.fetching = undefined
        })
      }
    })
    session.tell('Runtime.enable')
    // It would read a script again to say where each error was made. Nobody asks it for that: errors know it themselves.
    session.tell('Runtime.setMaxCallStackSizeToCapture', { size: 0 })
    session.tell('Runtime.addBinding', { name: BINDING, executionContextName: WORLD })

    const options: WorldOptions = {
      binding: BINDING,
      hear: HEAR,
      pieceLength: PIECE_LENGTH,
      hasWindow,
      windowWanted: WINDOW_WANTED,
      recordingWanted: RECORDING_WANTED,
    }
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${refuseWindows})('${WINDOW_WANTED}');(${askBeforeRecording})('${RECORDING_WANTED}');(${printWhenTouched})()`,
    })
    if (bridge) {
      const toPage = crypto.randomUUID()
      const fromPage = crypto.randomUUID()
      const key = crypto.randomUUID()
      options.bridge = { origin: bridge.origin, toPage, fromPage, key }
      this.#answerFilePaths(session, key)
      const source = `if (top === window && location.origin === ${JSON.stringify(bridge.origin)})
        (${linkWorlds})('${fromPage}', '${toPage}', 'page')`
      session.tell('Page.addScriptToEvaluateOnNewDocument', { source })
    }
    const values = [JSON.stringify(options), linkWorlds, wire, applicationManners]
    const source = `if ((${runtimeWorld})(${values.join(', ')})) {\n${bridge?.source ?? ''}\n}`
    await session.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: WORLD })
  }

  /** Resolves when the page has heard it, or has gone. Rejects when a blob in it can't be read. */
  async speak(...message: unknown[]): Promise<void> {
    const { pieces, large } = writeMessage(message)
    const say = () => Promise.all(pieces.map((piece) => this.#evaluate(`${HEAR}(${JSON.stringify(piece)})`)))
    const earlier = this.#sending
    if (!large.size && !(earlier && message[0] === 'message')) return void (await say())
    const main = this.#main
    const sent = Promise.resolve(earlier).then(async () => {
      for (const [id, bytes] of main ? large : []) await sendBytes(id, bytes, { hear: HEAR, ...main! })
      // What one document has not heard whole, the next one need not hear at all.
      if (main === this.#main) await say()
    })
    const sending = sent.catch(() => undefined)
    this.#sending = sending
    await sent.finally(() => {
      if (this.#sending === sending) this.#sending = undefined
    })
  }

  extend(name: string, extension: (tell: any) => object) {
    if (this.#extensions.has(name)) return
    this.#extensions.set(name, String(extension))
    void this.#install(name)
  }

  /** Extensions take plain values. */
  call(name: string, operation: string, values: unknown[]): Promise<void> {
    const listed = values.map((value) => JSON.stringify(value) ?? 'undefined').join(', ')
    return this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}].${operation}(${listed})`)
  }

  async filePath(name: string, operation: string, values: unknown[]): Promise<string> {
    const { session, contextId } = this.#main ?? {}
    const expression = `${HEAR}.extensions[${JSON.stringify(name)}].${operation}(${values.map((value) => JSON.stringify(value))})`
    const found = await session?.send('Runtime.evaluate', { expression, contextId }).catch(() => undefined)
    const objectId = found?.result.objectId
    const file = objectId && (await session?.send('DOM.getFileInfo', { objectId }).catch(() => undefined))
    return file?.path ?? ''
  }

  interceptKeys(choose: (key: KeyPress) => string | undefined, act: (choice: any) => void, afterPage = false): Release {
    this.#lastKeys += 1
    const id = this.#lastKeys
    this.#keys.set(id, { interceptor: `{ choose: ${choose}, afterPage: ${afterPage} }`, act })
    void this.#intercept(id)
    return () => {
      if (this.#keys.delete(id)) void this.#evaluate(`${HEAR}.interceptors.delete(${id})`)
    }
  }

  #install(name: string) {
    return this.#evaluate(`${HEAR}.extensions[${JSON.stringify(name)}] = (${this.#extensions.get(name)})(${HEAR}.tell)`)
  }

  #intercept(id: number) {
    return this.#evaluate(`${HEAR}.interceptors.set(${id}, ${this.#keys.get(id)?.interceptor})`)
  }

  async #evaluate(expression: string) {
    const { session, contextId } = this.#main ?? {}
    await session?.send('Runtime.evaluate', { expression, contextId }).catch(() => undefined)
  }
  /**
   * A page may ask for the paths of files and must have them at once. Its bridge stands still at a `debugger`
   * statement until the answer has been written into its variable.
   */
  #answerFilePaths(session: ProtocolSession, key: string) {
    session.on('Debugger.paused', async ({ callFrames: [frame] }) => {
      const evaluate = async (expression: string) =>
        (await session.send('Debugger.evaluateOnCallFrame', { callFrameId: frame.callFrameId, expression })).result
      try {
        if ((await evaluate('key')).value === key) {
          const { objectId } = await evaluate('files')
          const { result } = await session.send('Runtime.getProperties', { objectId, ownProperties: true })
          const files = result.filter(({ name }: { name: string }) => /^\d+$/.test(name))
          const paths = files.map(async ({ value }: { value: { objectId?: string } }) => {
            // Anything may stand among them.
            const found = await session.send('DOM.getFileInfo', { objectId: value.objectId }).catch(() => undefined)
            return found?.path ?? ''
          })
          await evaluate(`answer = ${JSON.stringify(await Promise.all(paths))}`)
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
