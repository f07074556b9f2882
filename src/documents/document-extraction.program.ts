// Reads one document from its input and writes what it says to its output, or to its errors why it could not.
// The engines that read foreign documents live and end with this process.
import { messageOf } from '../common/message-of.ts'
import { DOCUMENT_EXTENSIONS, DOCUMENT_MAX_BYTES } from './document-content.ts'
import { normalizeDocument } from './document-normalize.ts'
import { checkOffice, readOffice } from './office-text.ts'
import { readPdf } from './pdf-text.ts'

const MAX_DIAGNOSTIC = 4000

// Engines talk to themselves there.
for (const method of ['debug', 'error', 'info', 'log', 'warn'] as const) console[method] = () => undefined

try {
  const [extension = '', task] = process.argv.slice(2)
  if (!DOCUMENT_EXTENSIONS.includes(extension)) throw new Error('DOCUMENT_FORMAT: unsupported extension')
  const bytes = await readInput()
  if (task === 'check') {
    checkOffice(bytes, extension)
    process.stdout.write('{}')
  } else {
    const result = extension === 'pdf' ? { ...(await readPdf(bytes)), kind: 'pdf' } : readOffice(bytes, extension)
    process.stdout.write(JSON.stringify(normalizeDocument(result, result.kind)))
  }
} catch (error) {
  process.stderr.write(messageOf(error).slice(0, MAX_DIAGNOSTIC))
  process.exitCode = 1
}

/** Grows in place, so that a large document is here only once. */
async function readInput(): Promise<Uint8Array> {
  const memory = new ArrayBuffer(0, { maxByteLength: DOCUMENT_MAX_BYTES })
  for await (const piece of process.stdin as AsyncIterable<Uint8Array>) {
    const size = memory.byteLength
    if (size + piece.length > DOCUMENT_MAX_BYTES) throw new Error('DOCUMENT_TOO_LARGE: maximum file size is 500 MiB')
    memory.resize(size + piece.length)
    new Uint8Array(memory).set(piece, size)
  }
  return new Uint8Array(memory)
}
