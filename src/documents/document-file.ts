import path from 'node:path'
import type { FileInfo, FileSystem, FileTarget } from '@kestrove-ai/kvr-fs'
import type { DocumentBytes } from './document-bytes.ts'
import { DOCUMENT_EXTENSIONS, DOCUMENT_MAX_BYTES } from './document-content.ts'

/** A document as it was when a call began. */
export interface DocumentFile extends DocumentBytes {
  target: FileTarget
  version: string
  /** As the host calls it. */
  path: string
  /** Of what is inside, whatever its name says. */
  extension: string
  /** Whether its name has other spaces than the path that was given. */
  isMatched: boolean
  /** Fails when the file is another one by now. */
  check(): Promise<void>
}

/** The extension of a document that can be read, in lower case. */
export function documentExtension(filePath: string): string {
  if (!filePath.trim()) throw new Error('DOCUMENT_PATH: file_path must not be empty')
  const extension = /\.([^.\\/]*)$/.exec(filePath)?.[1]?.toLowerCase() ?? ''
  if (!DOCUMENT_EXTENSIONS.includes(extension)) {
    throw new Error('DOCUMENT_FORMAT: supported formats are PDF, DOC/DOCX, XLS/XLSX and PPT/PPTX')
  }
  return extension
}

interface DocumentPlace {
  filePath: string
  /** Where relative paths begin. */
  cwd?: string
  /** The file that the user was asked about, where he was. */
  allowed?: string
  signal: AbortSignal
}

export async function openDocument(fs: FileSystem, place: DocumentPlace): Promise<DocumentFile> {
  const { filePath, cwd, allowed, signal } = place
  const extension = documentExtension(filePath)
  let target = await fs.resolve(filePath, { cwd, signal })
  // A link on the way may lead elsewhere by now.
  if (allowed !== undefined && target.key !== allowed) {
    throw new Error('DOCUMENT_CHANGED: file changed during reading; restart without cursor')
  }
  let info = await fs.stat(target, signal)
  const match = info ? undefined : await matchSpaces(fs, place)
  if (match) {
    target = match
    info = await fs.stat(target, signal)
  }
  if (info?.type !== 'file') throw new Error('DOCUMENT_NOT_FOUND: not a readable regular file')
  const { size, version }: FileInfo = info
  if (size > DOCUMENT_MAX_BYTES) throw new Error('DOCUMENT_TOO_LARGE: maximum file size is 500 MiB')
  const read = (offset: number, length: number) => fs.read(target, { offset, length }, signal)
  // An agent that may not read it hears of that now.
  const start = await read(0, 5)
  const check = async () => {
    if ((await fs.stat(target, signal))?.version === version) return
    throw new Error('DOCUMENT_CHANGED: file changed during reading; restart without cursor')
  }
  return {
    target,
    version,
    path: fs.displayPath(target),
    extension: trueExtension(extension, start),
    isMatched: Boolean(match),
    size,
    read,
    check,
  }
}

/** People rename files, and programs save them under a name that was asked for: how they begin counts more. */
function trueExtension(extension: string, start: Uint8Array): string {
  const begins = (signature: string) => Buffer.from(start).toString('latin1').startsWith(signature)
  if (begins('%PDF-')) return 'pdf'
  if (extension !== 'pdf') return extension
  // Which kind of office document it is shows inside.
  if (begins('PK\x03\x04')) return 'docx'
  return begins('\xd0\xcf\x11\xe0') ? 'doc' : extension
}

/**
 * Names may have spaces that look like any other, and that no keyboard types. The user was asked about the path as it
 * was given, so it leads only to a file that looks the same there, or to one about which nobody needs to be asked.
 */
async function matchSpaces(fs: FileSystem, { filePath, cwd, signal }: DocumentPlace): Promise<FileTarget | undefined> {
  // Models also write them as they stand in program texts.
  const decode = (text: string) =>
    text.replace(/\\u(00a0|202f)/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
  const rules = isWindowsPath(decode(filePath), cwd) ? path.win32 : path.posix
  // On Windows such a text is a folder, which a ".." behind it would leave only before it becomes a space.
  const given = rules.normalize(filePath)
  const wanted = decode(given)
  let place = rules.dirname(wanted)
  if (place !== rules.dirname(given)) {
    // Said relative to the working directory, it can't lead out of there.
    if (cwd !== undefined) place = rules.relative(cwd, rules.resolve(cwd, place)) || '.'
    if (cwd === undefined || rules.isAbsolute(place)) return undefined
  }
  const folder = await fs.resolve(place, { cwd, signal })
  if ((await fs.stat(folder, signal))?.type !== 'directory') return undefined
  const plain = (name: string) => name.replace(/[\u00a0\u202f]/g, ' ')
  const name = plain(rules.basename(wanted))
  const entries = await fs.list(folder, signal)
  const [match, ...others] = entries.filter((entry) => entry.type === 'file' && plain(entry.name) === name)
  if (others.length) {
    throw new Error('DOCUMENT_PATH_AMBIGUOUS: multiple filenames match the spaces; use the exact filename')
  }
  return match?.target
}

function isWindowsPath(file: string, cwd: string | undefined): boolean {
  const isWindows = (one: string) => path.win32.isAbsolute(one) && !path.posix.isAbsolute(one)
  if (path.posix.isAbsolute(file)) return false
  return isWindows(file) || (cwd === undefined ? process.platform === 'win32' : isWindows(cwd))
}
