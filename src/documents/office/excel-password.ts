import { createDecipheriv, createHash } from 'node:crypto'
import type { CompoundFile } from './compound-file.ts'
import { attributeOf, elementsIn, parseXml } from './xml.ts'

/**
 * With this, Excel locks a workbook whose sheets may be read by everybody and changed by some: every program that opens
 * workbooks knows it.
 */
const PASSWORD = Buffer.from('VelvetSweatshop', 'utf16le')

type Algorithm = 'md5' | 'sha1' | 'sha256' | 'sha384' | 'sha512'

const hash = (algorithm: Algorithm, ...parts: Uint8Array[]) =>
  createHash(algorithm).update(Buffer.concat(parts)).digest()

// ---- workbooks from before 2007

const BLOCK_BYTES = 1024
const RECORD_BOUNDSHEET = 0x85
/** These can be read without a key. */
const OPEN_RECORDS = [0x809, 0x2f, 0x194, 0x195, 0xe1, 0x196, 0x138]

/** The workbook with its records laid open, by what its record of the lock says; nothing when it has another password. */
export function openOldWorkbook(stream: Buffer, lock: Buffer): Buffer | undefined {
  // The last four bytes are all that the older lock needs, and at first it had no others.
  const isOldest = lock.length <= 6
  const opened = isOldest ? openByPattern(lock.subarray(-4)) : openBySigns(lock)
  if (!opened) return undefined
  const open = Buffer.from(stream)
  for (let at = 0; at + 4 <= stream.length; ) {
    const type = stream.readUInt16LE(at)
    const end = Math.min(at + 4 + stream.readUInt16LE(at + 2), stream.length)
    const from = OPEN_RECORDS.includes(type) ? end : at + 4 + (type === RECORD_BOUNDSHEET ? 4 : 0)
    for (let place = at; place < end; place += 1) {
      const byte = opened(open[place]!, { place, start: at + 4, end })
      if (place >= from) open[place] = byte
    }
    at = end
  }
  return open
}

/** Is asked for every byte in its order, also for what is open. */
type Open = (byte: number, at: { place: number; start: number; end: number }) => number

function openBySigns(lock: Buffer): Open | undefined {
  const keyOf = keysOf(lock)
  let block = -1
  let sign = () => 0
  return (
    keyOf &&
    ((byte, { place }) => {
      if (Math.floor(place / BLOCK_BYTES) !== block) {
        block = Math.floor(place / BLOCK_BYTES)
        sign = rc4(keyOf(block))
      }
      return byte ^ sign()
    })
  )
}

/** The oldest lock repeats 16 bytes, which two of its own and the password make. */
function openByPattern(lock: Buffer): Open | undefined {
  const letters = PASSWORD.filter((_, index) => index % 2 === 0)
  const turned = (value: number, bits: number) => ((value << bits) | (value >> (8 - bits))) & 255
  const check = letters.reduceRight((sum, letter) => turned15(sum) ^ letter, 0)
  if ((turned15(check) ^ letters.length ^ 0xce4b) !== lock.readUInt16LE(2)) return undefined
  const pattern = Array.from({ length: 16 }, (_, index) => turned((letters[index] ?? 0xbb) ^ lock[index % 2]!, 7))
  return (byte, { place, start, end }) => turned(byte ^ pattern[(end + place - start) & 15]!, 3)
}

function turned15(value: number): number {
  return ((value << 1) | (value >> 14)) & 0x7fff
}

function keysOf(lock: Buffer): ((block: number) => Buffer) | undefined {
  const isFirst = lock.readUInt16LE(2) === 1
  let keyOf: (block: number) => Buffer
  let check: { algorithm: Algorithm; at: number; hashAt: number }
  if (isFirst) {
    const short = hash('md5', PASSWORD).subarray(0, 5)
    const salted = Buffer.concat([short, lock.subarray(6, 22)])
    const base = hash('md5', ...Array<Buffer>(16).fill(salted)).subarray(0, 5)
    keyOf = (block) => hash('md5', base, numberBytes(block))
    check = { algorithm: 'md5', at: 22, hashAt: 38 }
  } else {
    const header = 14
    const verifier = header + lock.readUInt32LE(10)
    const keyBytes = (lock.readUInt32LE(header + 16) || 40) / 8
    const base = hash('sha1', lock.subarray(verifier + 4, verifier + 20), PASSWORD)
    keyOf = (block) => {
      const key = hash('sha1', base, numberBytes(block)).subarray(0, keyBytes)
      return keyBytes === 5 ? Buffer.concat([key, Buffer.alloc(11)]) : key
    }
    check = { algorithm: 'sha1', at: verifier + 20, hashAt: verifier + 40 }
  }
  const sign = rc4(keyOf(0))
  const plain = (start: number, bytes: number) =>
    Buffer.from(lock.subarray(start, start + bytes)).map((one) => one ^ sign())
  const known = plain(check.at, 16)
  const expected = hash(check.algorithm, known)
  return Buffer.from(plain(check.hashAt, expected.length)).equals(expected) ? keyOf : undefined
}

export function rc4(key: Uint8Array): () => number {
  const state = Uint8Array.from({ length: 256 }, (_, index) => index)
  const swap = (one: number, other: number) => {
    const value = state[one]!
    state[one] = state[other]!
    state[other] = value
  }
  for (let index = 0, other = 0; index < 256; index += 1) {
    other = (other + state[index]! + key[index % key.length]!) & 255
    swap(index, other)
  }
  let one = 0
  let other = 0
  return () => {
    one = (one + 1) & 255
    other = (other + state[one]!) & 255
    swap(one, other)
    return state[(state[one]! + state[other]!) & 255]!
  }
}

// ---- workbooks that are archives

/** The archive that lies in a locked container; nothing when it has another password. */
export function openLockedArchive(file: CompoundFile): Buffer | undefined {
  const info = file.stream('EncryptionInfo')
  const locked = file.stream('EncryptedPackage')
  if (!info || !locked) return undefined
  const size = Number(locked.readBigUInt64LE(0))
  const content = locked.subarray(8)
  const open =
    info.readUInt16LE(0) === 4 && info.readUInt16LE(2) === 4 ? openByWords(info, content) : openByNumbers(info, content)
  const archive = open?.subarray(0, size)
  return archive?.toString('latin1', 0, 2) === 'PK' ? archive : undefined
}

/** Newer programs describe their lock in markup. */
function openByWords(info: Buffer, content: Buffer): Buffer | undefined {
  const description = parseXml(info.toString('utf8', 8))
  const [data] = elementsIn(description, 'keyData')
  const [lock] = elementsIn(description, 'encryptedKey')
  if (!data || !lock) return undefined
  const bytesOf = (node: typeof data, name: string) => Buffer.from(attributeOf(node, name) ?? '', 'base64')
  const algorithmOf = (node: typeof data) =>
    (attributeOf(node, 'hashAlgorithm') ?? '').replace('-', '').toLowerCase() as Algorithm
  const keyBytes = Number(attributeOf(lock, 'keyBits')) / 8

  const algorithm = algorithmOf(lock)
  let digest = hash(algorithm, bytesOf(lock, 'saltValue'), PASSWORD)
  const rounds = Math.min(Number(attributeOf(lock, 'spinCount')), 1_000_000)
  for (let round = 0; round < rounds; round += 1) digest = hash(algorithm, numberBytes(round), digest)
  const outer = fitted(hash(algorithm, digest, Buffer.from('146e0be7abacd0d6', 'hex')), keyBytes)
  const key = decipher(bytesOf(lock, 'encryptedKeyValue'), outer, bytesOf(lock, 'saltValue')).subarray(0, keyBytes)
  const pieces: Buffer[] = []
  for (let at = 0, segment = 0; at < content.length; at += 4096, segment += 1) {
    const start = hash(algorithmOf(data), bytesOf(data, 'saltValue'), numberBytes(segment)).subarray(0, 16)
    pieces.push(decipher(content.subarray(at, at + 4096), key, start))
  }
  return Buffer.concat(pieces)
}

function openByNumbers(info: Buffer, content: Buffer): Buffer {
  const verifier = 12 + info.readUInt32LE(8)
  const keyBytes = info.readUInt32LE(12 + 16) / 8
  let digest = hash('sha1', info.subarray(verifier + 4, verifier + 20), PASSWORD)
  for (let round = 0; round < 50_000; round += 1) digest = hash('sha1', numberBytes(round), digest)
  digest = hash('sha1', digest, numberBytes(0))
  const padded = Buffer.alloc(64, 0x36).map((one, index) => one ^ (digest[index] ?? 0))
  return decipher(content, hash('sha1', padded).subarray(0, keyBytes))
}

/** Without a start, each block stands for itself. */
function decipher(content: Buffer, key: Buffer, start?: Buffer): Buffer {
  const whole = content.subarray(0, content.length - (content.length % 16))
  const bits = key.length * 8
  const work = createDecipheriv(`aes-${bits}-${start ? 'cbc' : 'ecb'}`, key, start?.subarray(0, 16) ?? null)
  return Buffer.concat([work.setAutoPadding(false).update(whole), work.final()])
}

function fitted(digest: Buffer, bytes: number): Buffer {
  return Buffer.concat([digest, Buffer.alloc(bytes, 0x36)]).subarray(0, bytes)
}

function numberBytes(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}
