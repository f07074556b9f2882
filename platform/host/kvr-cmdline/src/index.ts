import { parseArgs } from 'node:util'
import type { Context } from '@kestrove-ai/ravlin'

/** What the command line asks of this launch. */
export interface Cmdline {
  host?: string
  port?: number
  /** Calls `listener` once the host has booted, or at once when it has; the answer takes it back. */
  onReady(listener: () => void): () => void
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    cmdline: Cmdline
    /** Ends the application with an exit code. */
    appExit: (code: number) => void
  }
}

export interface CmdlineOptions {
  ready: Pick<Cmdline, 'onReady'>
  args: readonly string[]
  exit: (code: number) => void
}

/** Offers the parsed host arguments and the way to end the application. */
export function provideCmdline(root: Context, { ready, args, exit }: CmdlineOptions): void {
  const { host, port } = parseArgs({
    args: [...args],
    options: { host: { type: 'string' }, port: { type: 'string' } },
  }).values
  root.provide('cmdline', {
    host,
    port: port === undefined ? undefined : parsePort(port),
    onReady: (listener) => ready.onReady(listener),
  })
  root.provide('appExit', exit)
}

function parsePort(text: string): number {
  const port = /^\d{1,5}$/.test(text) ? Number(text) : Number.NaN
  if (!(port <= 65535)) throw new Error(`--port must be a whole number from 0 to 65535, not ${JSON.stringify(text)}`)
  return port
}
