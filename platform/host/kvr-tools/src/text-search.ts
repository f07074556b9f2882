// Runs in a thread of its own, which reads one file after the other without a pause: that is many times faster than
// to ask for each of them, and nobody else waits for it.
import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { foundFiles } from './found-files.ts'
import { decode, encode, encodingOf } from './text-encoding.ts'

export interface TextSearch {
  directory: string
  pattern: string
  text: string
  maxMatches: number
}

export interface FoundText {
  /** Such as "src/a.ts:2: const a = 1". */
  lines: string[]
  /** Files that are texts, and too large. */
  passedOver: string[]
}

const MAX_SEARCHED_BYTES = 100 * 1024 * 1024
/** Whatever is no text shows that here, and most of what is large is none. */
const BEGINNING_BYTES = 8192

parentPort?.postMessage(await search(workerData))

async function search({ directory, pattern, text, maxMatches }: TextSearch): Promise<FoundText> {
  const found: FoundText = { lines: [], passedOver: [] }
  const spellings = spellingsOf(text)
  for await (const { file, name, isFile } of foundFiles(directory, pattern)) {
    const bytes = isFile ? readText(file) : undefined
    if (bytes === 'too large') found.passedOver.push(name)
    else if (bytes && spellings.some((spelling) => bytes.includes(spelling))) {
      for (const line of matchingLines(bytes, text)) {
        if (found.lines.push(`${name}:${line}`) === maxMatches) return found
      }
    }
  }
  return found
}

/** The bytes that the text can have in a file: few files hold any of them, and only these are worth decoding. */
function spellingsOf(text: string): Buffer[] {
  const names = ['utf-8', 'utf-16le', 'utf-16be', 'gbk', 'big5'] as const
  const found = names.flatMap((name) => {
    try {
      return encode(text, { name, mark: Buffer.alloc(0) })
    } catch {
      // This encoding has no such text.
      return []
    }
  })
  return found.filter((bytes, index) => index === found.findIndex((other) => other.equals(bytes)))
}

function* matchingLines(bytes: Buffer, wanted: string): Generator<string> {
  const encoding = encodingOf(bytes)
  const text = encoding ? decode(bytes, encoding) : ''
  let number = 1
  let counted = 0
  for (let at = text.indexOf(wanted); at >= 0; ) {
    const start = text.lastIndexOf('\n', at - 1) + 1
    for (let feed = text.indexOf('\n', counted); feed >= 0 && feed < start; feed = text.indexOf('\n', feed + 1))
      number += 1
    counted = start
    const end = text.indexOf('\n', at + wanted.length)
    const line = text.slice(start, end < 0 ? undefined : end)
    yield `${number}: ${line.trim().slice(0, 200)}`
    at = end < 0 ? -1 : text.indexOf(wanted, end + 1)
  }
}

/** Nothing for what is no text, or can't be read. */
function readText(file: string): Buffer | 'too large' | undefined {
  try {
    const { size } = statSync(file)
    if (size <= BEGINNING_BYTES) return readFileSync(file)
    if (!encodingOf(beginningOf(file))) return undefined
    return size > MAX_SEARCHED_BYTES ? 'too large' : readFileSync(file)
  } catch {
    // It has gone meanwhile, or belongs to somebody else.
    return undefined
  }
}

function beginningOf(file: string): Buffer {
  const handle = openSync(file, 'r')
  try {
    const bytes = Buffer.alloc(BEGINNING_BYTES)
    return bytes.subarray(0, readSync(handle, bytes))
  } finally {
    closeSync(handle)
  }
}
