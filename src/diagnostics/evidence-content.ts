import { closeSync, constants, fstatSync, openSync, readSync } from 'node:fs'
import { maskSecrets } from '../common/mask-secrets.ts'

const LINE_FEED = 0x0a
const BLOCK_BYTES = 64 * 1024

/** The middle of what names the report of a line. As a whole it would be taken for a key. */
const MIDDLE_OF_REPORT_ID = /(?<= reportId=desktop-\d{8}-[0-9a-f]{16})\0?(?=[0-9a-f]{16}$)/gm

/** The last bytes of a file, never of one behind a link. */
export function readEnd(file: string, length: number): Buffer {
  const descriptor = openSync(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const found = fstatSync(descriptor)
    if (!found.isFile()) throw new Error('it is no file any more')
    const bytes = Buffer.alloc(length)
    return bytes.subarray(0, readSync(descriptor, bytes, 0, length, Math.max(0, found.size - length)))
  } finally {
    closeSync(descriptor)
  }
}

/**
 * The lines of a log, some at a time: an older version may have written secrets that it didn't know. Of a line that
 * is cut off nothing is left, as the rest of a secret can't be recognised.
 */
export function* textWithoutSecrets(log: Buffer, isCutOff: boolean): Generator<Uint8Array> {
  const first = isCutOff ? log.indexOf(LINE_FEED) + 1 || log.length : 0
  for (let start = first, end: number; start < log.length; start = end) {
    end = log.indexOf(LINE_FEED, start + BLOCK_BYTES) + 1 || log.length
    const divided = log.toString('utf8', start, end).replace(MIDDLE_OF_REPORT_ID, '\0')
    yield Buffer.from(maskSecrets(divided).replace(MIDDLE_OF_REPORT_ID, ''))
  }
}

const TEXT = /[\t\n\r -~\x80-\xff]{6,}/g
/** Windows keeps most of its texts like this. */
const WIDE_TEXT = /(?:[\t\n\r -~]\0){6,}/g

/** A dump with the same places for everything: it may hold the environment of the process, and what it had just sent. */
export function memoryWithoutSecrets(dump: Buffer): Uint8Array {
  const masked = dump
    .toString('latin1')
    .replace(TEXT, maskInPlace)
    .replace(WIDE_TEXT, (text) => maskInPlace(text.replaceAll('\0', '')).replace(/./gs, '$&\0'))
  return Buffer.from(masked, 'latin1')
}

function maskInPlace(text: string): string {
  // Variables can be called anything, and no crash is understood by them.
  const variable = /^\w+=/.exec(text)?.[0]
  const masked = variable ? `${variable}****` : maskSecrets(text)
  return masked.padEnd(text.length).slice(0, text.length)
}
