/*
 * Connects to the display that `DISPLAY` names, over a local socket or TCP, and introduces itself
 * with the session's cookie if one is found. From then on incoming bytes are cut into messages:
 * events go to `onEvent`, while replies and errors settle the promise of the request whose number
 * they carry. The display numbers requests by their order only, so `request` must count every one
 * that is sent.
 */
import { readFileSync } from 'node:fs'
import net from 'node:net'
import { hostname } from 'node:os'
import path from 'node:path'

export interface XEvent {
  code: number
  bytes: Buffer
}

/** The X11 wire protocol, as little of it as placing and hiding windows needs. */
export interface XConnection {
  root: number
  /** The first of the numbers by which this program may name what it makes itself. */
  firstId: number
  /** What the numbers of one program's own things have in common. */
  programOf(id: number): number
  /** Sends a request: its code, the small field beside it, then its body. */
  request(code: number, detail: number, body: Buffer): void
  /**
   * Only for requests that the display replies to. Any other would leave the promise pending until
   * an error or the end of the connection.
   */
  ask(code: number, detail: number, body: Buffer): Promise<Buffer>
  close(): void
}

export async function connectToDisplay(
  display: string,
  onEvent: (event: XEvent) => void,
  onClose: () => void,
): Promise<XConnection> {
  const { host, number } = parseDisplay(display)
  const socket = await open(host, number)
  const cookie = findCookie(number)
  const authName = cookie ? 'MIT-MAGIC-COOKIE-1' : ''
  // The `l` announces little-endian numbers, which all later reads rely on. The lengths are those
  // before padding: the name's 18 bytes are announced as 18 and sent as 20.
  const greeting = Buffer.alloc(12)
  greeting.write('l')
  greeting.writeUInt16LE(11, 2)
  greeting.writeUInt16LE(authName.length, 6)
  greeting.writeUInt16LE(cookie?.length ?? 0, 8)
  socket.write(Buffer.concat([greeting, padded(Buffer.from(authName)), padded(cookie ?? Buffer.alloc(0))]))

  const answers = new Map<number, { resolve(reply: Buffer): void; reject(error: Error): void }>()
  let sequence = 0
  let received = Buffer.alloc(0)
  const { promise: welcome, resolve: greeted, reject: refused } = Promise.withResolvers<Buffer>()
  let ready = false

  // Takes one whole message off the front of `received`. Answers false when the rest of it has yet
  // to arrive, which ends the loop in the `data` handler.
  const take = (): boolean => {
    if (!ready) {
      if (received.length < 8) return false
      const length = 8 + 4 * received.readUInt16LE(6)
      if (received.length < length) return false
      const answer = received.subarray(0, length)
      received = received.subarray(length)
      ready = true
      if (answer[0] === 1) greeted(answer)
      else refused(new Error(`The display ${display} refused the connection`))
      return true
    }
    if (received.length < 32) return false
    const kind = received[0]!
    // Replies and events of kind 35 may be longer than 32 bytes and say by how many groups of
    // four: a 4 there means 32 + 16 = 48. The mask drops the top bit, which marks events sent by
    // another program.
    const length = kind === 1 || (kind & 127) === 35 ? 32 + 4 * received.readUInt32LE(4) : 32
    if (received.length < length) return false
    const bytes = received.subarray(0, length)
    received = received.subarray(length)
    if (kind > 1) {
      onEvent({ code: kind & 127, bytes })
      return true
    }
    const number = bytes.readUInt16LE(2)
    const waiting = answers.get(number)
    answers.delete(number)
    // An error without anyone waiting concerns a window that has gone meanwhile.
    if (kind === 1) waiting?.resolve(bytes)
    else waiting?.reject(new Error(`The display answered error ${bytes[1]}`))
    return true
  }
  socket.on('data', (data) => {
    // A chunk may end in the middle of a message or hold several.
    received = received.length ? Buffer.concat([received, data]) : data
    while (take());
  })
  // Without a listener Node would throw the error. The `close` that follows does the cleaning up.
  socket.on('error', () => undefined)
  socket.on('close', () => {
    const error = new Error(`The display ${display} has closed the connection`)
    // Has an effect only while the greeting is unanswered; a settled promise ignores it.
    refused(error)
    for (const { reject } of answers.values()) reject(error)
    answers.clear()
    onClose()
  })

  const request = (code: number, detail: number, body: Buffer) => {
    const head = Buffer.from([code, detail, 0, 0])
    // The length counts groups of four bytes, these four included: a body of 10 bytes gives 1 + 3
    // = 4.
    head.writeUInt16LE(1 + Math.ceil(body.length / 4), 2)
    socket.write(Buffer.concat([head, padded(body)]))
    // Replies carry 16 bits of the count, so 65535 is followed by 0.
    sequence = (sequence + 1) & 0xffff
  }
  const setup = await welcome
  return {
    root: firstRoot(setup),
    firstId: setup.readUInt32LE(12),
    // Clears the bits that a program may choose itself: with a mask of 0x1fffff, 0x2a00005 becomes
    // 0x2a00000. The shift makes the result unsigned, like the numbers read from events.
    programOf: (id) => (id & ~setup.readUInt32LE(16)) >>> 0,
    request,
    ask: (code, detail, body) =>
      new Promise((resolve, reject) => {
        request(code, detail, body)
        // `request` has just raised `sequence` to this request's number. No reply can slip in
        // between, as socket data is handled in a later turn.
        answers.set(sequence, { resolve, reject })
      }),
    close: () => socket.destroy(),
  }
}

/** Numbers of four bytes each, as most requests carry them. */
export function words(...values: number[]): Buffer {
  const buffer = Buffer.alloc(4 * values.length)
  // The shift lets negative numbers through: -1 is written as 0xffffffff.
  for (const [index, value] of values.entries()) buffer.writeUInt32LE(value >>> 0, 4 * index)
  return buffer
}

function padded(buffer: Buffer): Buffer {
  const rest = buffer.length % 4
  return rest ? Buffer.concat([buffer, Buffer.alloc(4 - rest)]) : buffer
}

function parseDisplay(display: string): { host: string; number: number } {
  // `:0` gives an empty host, which means the local socket. In `host:1.0` the screen after the dot
  // is dropped.
  const [, host = '', number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(display) ?? []
  if (number === undefined) throw new Error(`DISPLAY names no display: ${display}`)
  return { host: host === 'unix' ? '' : host, number: Number(number) }
}

async function open(host: string, number: number): Promise<net.Socket> {
  const file = `/tmp/.X11-unix/X${number}`
  if (host) return await connected(net.connect(6000 + number, host))
  return await connected(net.connect(file)).catch(async (error) => {
    if (process.platform !== 'linux') throw error
    // On Linux the display may also listen under an abstract name, which starts with a zero byte
    // and has no file.
    return await connected(net.connect(`\0${file}`))
  })
}

function connected(socket: net.Socket): Promise<net.Socket> {
  return new Promise((resolve, reject) => {
    socket.once('connect', () => resolve(socket))
    socket.once('error', reject)
  })
}

/** The secret that the session's own programs share with the display, if it asks for one. */
function findCookie(display: number): Buffer | undefined {
  let file: Buffer
  try {
    file = readFileSync(process.env.XAUTHORITY || path.join(process.env.HOME ?? '', '.Xauthority'))
  } catch {
    return undefined
  }
  const found: { address: string; data: Buffer }[] = []
  for (let at = 0; at + 2 <= file.length; ) {
    // Each entry starts with two bytes that are skipped, then has four fields, each led by its
    // big-endian length. With a length of 5 at offset 2, `at` moves to 9 and the field is bytes 4
    // to 9.
    at += 2
    const fields = [0, 0, 0, 0].map(() => {
      const length = file.readUInt16BE(at)
      at += 2 + length
      return file.subarray(at - length, at)
    })
    const [address, number, name, data] = fields as [Buffer, Buffer, Buffer, Buffer]
    // An entry without a number fits every display.
    const fits = !number.length || number.toString() === String(display)
    if (fits && name.toString() === 'MIT-MAGIC-COOKIE-1') found.push({ address: address.toString(), data })
  }
  // An entry for this machine wins over the first one that merely fits.
  return (found.find(({ address }) => address === hostname()) ?? found[0])?.data
}

function firstRoot(setup: Buffer): number {
  const vendorLength = setup.readUInt16LE(24)
  const formats = setup[29]!
  // The first screen follows the padded vendor name and 8 bytes per format, and begins with its
  // root: 20 bytes of name and 7 formats give 40 + 20 + 56 = 116.
  return setup.readUInt32LE(40 + Math.ceil(vendorLength / 4) * 4 + 8 * formats)
}
