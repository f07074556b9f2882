/*
 * Proves that the native code shipped with the application works on this system: each binding is
 * loaded, and the text search and the file lock are also used once. smokeNativeParts goes through
 * its checks one after another, and the first that fails throws, so the later ones then go
 * untried. Each check words its own error through smokeFailure and passes on the underlying cause
 * where there is one.
 */
import path from 'node:path'
import { runToEnd } from '../../common/watched-process.ts'
import { unpackedArchivePath } from '../../profiles/packages/archive-paths.ts'
import { importWith, smokeFailure } from './smoke-failure.ts'

const VERSION_TIMEOUT_MS = 10_000
const VERSION_OUTPUT_BYTES = 64 * 1024

/**
 * Loads the bindings that were compiled for this system, and runs the program that finds text. An agent host works with
 * them; the stand-in for it does without.
 */
export async function smokeNativeParts(scratch: string, platform: NodeJS.Platform = process.platform): Promise<void> {
  await importWith('@lydell/node-pty', ['spawn'], (cause) =>
    smokeFailure('could not load the pseudo-terminal binding', cause),
  )
  await smokeImageProcessing()
  await smokeTextSearch()
  if (platform !== 'win32') await smokeFileLock(path.join(scratch, 'smoke.lock'))
}

/** Whether a shipped program runs from where it lies and says its version. */
export async function saysVersion(program: string, name: string): Promise<boolean> {
  const { exitCode, stdout } = await runToEnd(program, ['--version'], {
    timeoutMs: VERSION_TIMEOUT_MS,
    maxOutputBytes: VERSION_OUTPUT_BYTES,
  })
  // The space makes the whole first word count: for ripgrep, "ripgrep 1" passes and "ripgrep-x 1"
  // does not.
  return exitCode === 0 && stdout.startsWith(`${name} `)
}

async function smokeImageProcessing(): Promise<void> {
  const failure = (cause?: unknown) => smokeFailure('could not load the image-processing binding', cause)
  const { versions } = (await importWith('sharp', ['default'], failure)).default
  // A module that loads but reports no vips version fails as well, without a cause since nothing
  // was thrown.
  if (typeof versions?.vips !== 'string') throw failure()
}

async function smokeTextSearch(): Promise<void> {
  const failure = (cause?: unknown) => smokeFailure('could not execute the text search program', cause)
  const { rgPath } = await importWith('@vscode/ripgrep', [], failure)
  if (!(await saysVersion(unpackedArchivePath(rgPath), 'ripgrep'))) throw failure()
}

async function smokeFileLock(file: string): Promise<void> {
  const failure = (cause?: unknown) => smokeFailure('could not take a lock through the file-lock binding', cause)
  const { takeLock } = await importWith('durable-files', ['takeLock'], failure)
  let release: (() => void) | undefined
  try {
    release = takeLock(file)
  } catch (cause) {
    throw failure(cause)
  }
  // A lock that comes without a way to release it counts as not taken.
  if (!release) throw failure()
  release()
}
