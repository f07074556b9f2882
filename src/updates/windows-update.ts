import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { lstat, open } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Update } from 'desktop-webview'
import { isStableVersion } from './versions.ts'

/** The one installer that a release for Windows consists of. */
export interface WindowsUpdateCandidate {
  version: string
  filename: string
  size: number
  sha512: string
}

/** Says nothing of the file, because it reaches the log. */
export class DesktopUpdateArtifactError extends Error {
  override readonly name = 'DesktopUpdateArtifactError'
  readonly code = 'invalid-artifact'

  constructor(options?: ErrorOptions) {
    super('The downloaded update installer failed validation.', options)
  }
}

const MAX_INSTALLER_BYTES = 2 ** 30

/** Nothing when the feed names the release in any other way than releases are published. */
export function createWindowsUpdateCandidate({ version, files }: Update): WindowsUpdateCandidate | undefined {
  const [file] = files
  if (!file || files.length !== 1 || !isStableVersion(version)) return undefined
  const { url: filename, size, sha512 } = file
  const isExpected = filename === `Velquarin-${version}-x64-Setup.exe` && isInstallerSize(size) && isSha512(sha512)
  return isExpected ? { version, filename, size, sha512 } : undefined
}

/** Settles when the file is the candidate's installer, byte for byte, and a Windows program. */
export async function validateWindowsUpdateArtifact(
  installer: string,
  { filename, size, sha512 }: WindowsUpdateCandidate,
  signal: AbortSignal,
): Promise<void> {
  try {
    const found = await lstat(installer)
    const isExpected = found.isFile() && path.basename(installer) === filename && found.size === size
    if (!isExpected || !isInstallerSize(size)) throw new Error('another file')
    const hash = createHash('sha512')
    await pipeline(createReadStream(installer), hash, { signal })
    if (hash.digest('base64') !== sha512) throw new Error('other content')
    await assertPortableExecutable(installer, size)
  } catch (cause) {
    signal.throwIfAborted()
    throw new DesktopUpdateArtifactError({ cause })
  }
}

function isInstallerSize(size: number): boolean {
  return Number.isSafeInteger(size) && size > 0 && size <= MAX_INSTALLER_BYTES
}

function isSha512(text: string): boolean {
  const bytes = Buffer.from(text, 'base64')
  return bytes.length === 64 && bytes.toString('base64') === text
}

/** Two marks of the format: at the file's beginning, and where the beginning points to. */
async function assertPortableExecutable(installer: string, size: number): Promise<void> {
  await using file = await open(installer)
  const read = async (length: number, position: number) => {
    const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, position)
    return buffer.subarray(0, bytesRead)
  }
  const start = await read(64, 0)
  const isProgram = start.length === 64 && start.toString('latin1', 0, 2) === 'MZ'
  const header = isProgram ? start.readUInt32LE(60) : size
  if (header > size - 4 || (await read(4, header)).toString('latin1') !== 'PE\0\0') throw new Error('no program')
}
