const SIGNATURE = Buffer.from('d0cf11e0a1b11ae1', 'hex')
const END = 0xfffffffe
const ENTRY_BYTES = 128

/** The container of office documents from before 2007: a small file system, whose files are called streams. */
export class CompoundFile {
  readonly #bytes: Buffer
  readonly #sectorBytes: number
  readonly #next: Uint32Array
  readonly #smallNext: Uint32Array
  readonly #small: Buffer
  readonly #smallestLarge: number
  readonly #entries: Entry[]

  static is(bytes: Uint8Array): boolean {
    return SIGNATURE.equals(bytes.subarray(0, SIGNATURE.length))
  }

  constructor(content: Uint8Array) {
    const bytes = Buffer.from(content.buffer, content.byteOffset, content.length)
    if (bytes.length < 512 || !CompoundFile.is(bytes)) throw new Error('The document is damaged.')
    this.#bytes = bytes
    this.#sectorBytes = 1 << bytes.readUInt16LE(30)
    this.#smallestLarge = bytes.readUInt32LE(56)
    this.#next = numbersIn(Buffer.concat(this.#mapSectors().map((sector) => this.#sector(sector))))
    const directory = this.#chain(bytes.readUInt32LE(48))
    const entries = Array.from({ length: Math.floor(directory.length / ENTRY_BYTES) }, (_, index) =>
      readEntry(directory.subarray(index * ENTRY_BYTES, (index + 1) * ENTRY_BYTES)),
    )
    const [root] = entries
    this.#entries = root ? siblingsOf(entries, root.child) : []
    this.#smallNext = numbersIn(this.#chain(bytes.readUInt32LE(60)))
    this.#small = root ? this.#chain(root.start) : Buffer.alloc(0)
  }

  /** Nothing when there is no such stream. */
  stream(...names: string[]): Buffer | undefined {
    const found = names.map((name) => this.#entries.find((entry) => entry.isStream && entry.name === name))
    const entry = found.find((one) => one !== undefined)
    if (!entry) return undefined
    const { start, size } = entry
    return (size < this.#smallestLarge ? this.#smallChain(start, size) : this.#chain(start)).subarray(0, size)
  }

  /** Where the map of the sectors lies: its first 109 are named at the file's beginning, the others in a chain. */
  #mapSectors(): number[] {
    const header = numbersIn(this.#bytes.subarray(76, 512))
    const sectors = [...header]
    const seen = new Set<number>()
    for (let next = this.#bytes.readUInt32LE(68); next < END && !seen.has(next); ) {
      seen.add(next)
      const more = numbersIn(this.#sector(next))
      if (!more.length) break
      sectors.push(...more.subarray(0, -1))
      next = more.at(-1)!
    }
    return sectors.filter((sector) => sector < END - 1)
  }

  #sector(number: number): Buffer {
    const start = (number + 1) * this.#sectorBytes
    return this.#bytes.subarray(start, start + this.#sectorBytes)
  }

  #chain(start: number): Buffer {
    return Buffer.concat(walk(this.#next, start).map((sector) => this.#sector(sector)))
  }

  #smallChain(start: number, size: number): Buffer {
    const sectors = walk(this.#smallNext, start).map((sector) => this.#small.subarray(sector * 64, sector * 64 + 64))
    return Buffer.concat(sectors).subarray(0, size)
  }
}

interface Entry {
  name: string
  isStream: boolean
  /** Entries of the same folder, and one of those inside. */
  siblings: [number, number]
  child: number
  start: number
  size: number
}

function readEntry(entry: Buffer): Entry {
  const nameBytes = Math.min(64, Math.max(0, entry.readUInt16LE(64) - 2))
  return {
    name: entry.toString('utf16le', 0, nameBytes),
    isStream: entry[66] === 2,
    siblings: [entry.readUInt32LE(68), entry.readUInt32LE(72)],
    child: entry.readUInt32LE(76),
    start: entry.readUInt32LE(116),
    size: entry.readUInt32LE(120),
  }
}

/** What lies in one folder, and not in those inside of it: an embedded document has streams of the same names. */
function siblingsOf(entries: readonly Entry[], first: number): Entry[] {
  const found = new Set<Entry>()
  for (const rest = [first]; rest.length; ) {
    const entry = entries[rest.pop()!]
    if (!entry || found.has(entry)) continue
    found.add(entry)
    rest.push(...entry.siblings)
  }
  return [...found]
}

/** Damaged files lead in circles. */
function walk(next: Uint32Array, start: number): number[] {
  const sectors: number[] = []
  for (let sector = start; sector < next.length && sectors.length <= next.length; sector = next[sector]!)
    sectors.push(sector)
  return sectors
}

function numbersIn(bytes: Buffer): Uint32Array {
  return Uint32Array.from({ length: Math.floor(bytes.length / 4) }, (_, index) => bytes.readUInt32LE(index * 4))
}
