import { inspect } from 'node:util'

type Handler = (cause: unknown) => void

interface FatalProcess {
  on(event: 'uncaughtException' | 'unhandledRejection', handler: Handler): unknown
  off(event: 'uncaughtException' | 'unhandledRejection', handler: Handler): unknown
  stderr: { write(text: string): unknown }
  exit(code: number): unknown
}

/**
 * Makes an error that nobody caught end the process: its report is written at once, then `hook` may
 * save what it can, then the process exits. The answer removes the handlers.
 */
export function installFailLoud(
  app: string,
  process: FatalProcess,
  hook: (cause: unknown) => Promise<void>,
): () => void {
  let ending = false
  const fail = async (cause: unknown) => {
    process.stderr.write(`${app}: ${cause instanceof Error ? (cause.stack ?? cause.message) : inspect(cause)}\n`)
    if (ending) return
    ending = true
    try {
      await hook(cause)
    } catch (error) {
      process.stderr.write(`${app}: ${inspect(error)}\n`)
    }
    process.exit(1)
  }
  const handler: Handler = (cause) => void fail(cause)
  process.on('uncaughtException', handler)
  process.on('unhandledRejection', handler)
  return () => {
    process.off('uncaughtException', handler)
    process.off('unhandledRejection', handler)
  }
}
