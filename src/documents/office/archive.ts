import { unzipSync } from 'fflate'
import type { Parts } from './parts.ts'

const MAX_BYTES = 256 * 1024 * 1024
const MAX_FILES = 10_000
const MAX_BYTES_WITH_MEDIA = 1024 * 1024 * 1024

const MARKUP = /\.(xml|rels)$/i
/** Some programs put a whole letter into one of these. */
const WEB_PAGE = /\.(mht|mhtml|html?|xhtml)$/i

/** The parts of a document that hold text, by their path. Media stay packed. */
export function openArchive(bytes: Uint8Array): Parts {
  let files = 0
  let size = 0
  const parts = unzipSync(bytes, {
    filter({ name, originalSize }) {
      files += 1
      if (files > MAX_FILES) throw new Error(`The document consists of more than ${MAX_FILES} files.`)
      if (!MARKUP.test(name) && !WEB_PAGE.test(name)) return false
      // Whatever is packed in a part, no more of it is taken out than this.
      size += originalSize
      if (size > MAX_BYTES) throw new Error('The document unpacks to more than 256 MiB.')
      return true
    },
  })
  // Markup that does not end like it has been cut.
  const isWhole = (part: Uint8Array) =>
    !part.length ||
    Buffer.from(part.subarray(-64))
      .toString()
      .replace(/[\s\0]+$/, '')
      .endsWith('>')
  if (!Object.entries(parts).every(([name, part]) => !MARKUP.test(name) || isWhole(part)))
    throw new Error('The document is damaged.')
  return parts
}

/** For a program that unpacks the media too. */
export function checkUnpackedSize(bytes: Uint8Array): void {
  let size = 0
  unzipSync(bytes, {
    filter({ originalSize }) {
      size += originalSize
      if (size > MAX_BYTES_WITH_MEDIA) throw new Error('The document unpacks to more than 1 GiB.')
      return false
    },
  })
}
