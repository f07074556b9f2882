/*
 * Plays the source's part in a drag by the XDND protocol, over a connection of its own. It looks
 * up the names it needs, makes a window to speak from and claims the drag's selection, then sends
 * enter, three positions and a drop. After each position it waits for the target's status, and
 * after the drop for its finish. In between, the target asks for the selection, and `hand`
 * delivers the list of files.
 */
import type { XConnection, XEvent } from './connection.ts'
import { connectToDisplay, words } from './connection.ts'

const Request = { createWindow: 1, changeProperty: 18, internAtom: 16, setSelectionOwner: 22, sendEvent: 25 }
const Event = { selectionRequest: 30, selection: 31, message: 33 }

/** For tests: a program from which the user drags files into another one's window. */
export async function dragFiles(display: string, target: number, files: readonly string[], x: number, y: number) {
  const atoms = new Map<string, number>()
  // Who waits for a message, by the atom of its type. There is one place per type, so a new wait
  // replaces the last.
  const answers = new Map<number, (event: XEvent) => void>()
  const connection = await connectToDisplay(
    display,
    (event) => {
      if (event.code === Event.selectionRequest) hand(connection, event, list, atoms.get('text/uri-list')!)
      else if (event.code === Event.message) answers.get(event.bytes.readUInt32LE(8))?.(event)
    },
    () => undefined,
  )
  const list = Buffer.from(files.map((file) => `file://${encodeURI(file)}\r\n`).join(''))
  const names = ['Enter', 'Position', 'Status', 'Drop', 'Finished', 'ActionCopy', 'Selection'].map(
    (name) => `Xdnd${name}`,
  )
  for (const name of [...names, 'text/uri-list']) {
    const head = Buffer.alloc(4)
    head.writeUInt16LE(name.length)
    const reply = await connection.ask(Request.internAtom, 0, Buffer.concat([head, Buffer.from(name)]))
    atoms.set(name, reply.readUInt32LE(8))
  }
  const source = connection.firstId
  // Position 0, 0 and a size of 1 × 1, as the display refuses a width or height of zero. The
  // window is never mapped, so nobody sees it.
  const place = Buffer.from([0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0])
  connection.request(Request.createWindow, 0, Buffer.concat([words(source, connection.root), place, words(0, 0)]))
  connection.request(Request.setSelectionOwner, 0, words(source, atoms.get('XdndSelection')!, 0))

  const say = (name: string, ...data: number[]) => {
    const event = Buffer.alloc(32)
    event.set([Event.message, 32])
    // With target, type and source in front, four more numbers fill the event's 32 bytes exactly.
    words(target, atoms.get(name)!, source, ...data).copy(event, 4)
    connection.request(Request.sendEvent, 0, Buffer.concat([words(target, 0), event]))
  }
  const hears = (name: string) => new Promise<XEvent>((resolve) => answers.set(atoms.get(name)!, resolve))
  // The top byte holds the protocol version, 5. The lowest bit stays 0, which says that the types
  // offered all fit in the three places that follow.
  say('XdndEnter', 5 << 24, atoms.get('text/uri-list')!, 0, 0)
  // The page says only after the first of these what it would do.
  for (let move = 0; move < 3; move += 1) {
    // Listening starts before the message goes out, so the answer can't be missed.
    const status = hears('XdndStatus')
    // Both coordinates share one number, x in the upper half: 100 and 50 give 0x00640032.
    say('XdndPosition', 0, (x << 16) | (y + move), 0, atoms.get('XdndActionCopy')!)
    await status
  }
  const finished = hears('XdndFinished')
  say('XdndDrop', 0, 0, 0, 0)
  // Closing earlier would take away the window and the selection while the target may still be
  // reading.
  await finished
  connection.close()
}

/** Answers a program that asks for what is dragged. */
function hand(connection: XConnection, { bytes }: XEvent, list: Buffer, type: number) {
  const [time, requestor, selection, target, property] = [4, 12, 16, 20, 24].map((at) => bytes.readUInt32LE(at)) as [
    number,
    number,
    number,
    number,
    number,
  ]
  const head = Buffer.concat([words(requestor, property, type), Buffer.from([8, 0, 0, 0]), words(list.length)])
  // The data must be in place before the notice below, since the requestor reads the property when
  // that arrives.
  connection.request(Request.changeProperty, 0, Buffer.concat([head, list]))
  const answer = Buffer.alloc(32)
  answer[0] = Event.selection
  words(time, requestor, selection, target, property).copy(answer, 4)
  connection.request(Request.sendEvent, 0, Buffer.concat([words(requestor, 0), answer]))
}
