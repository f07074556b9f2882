import type { Context } from '@kestrove-ai/ravlin'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Ends the application with an exit code. */
    appExit: (code: number) => void
  }
}

/** What a launcher hands to the host's command line. */
export interface CmdlineOptions {
  ready: { onReady(listener: () => void): () => void }
  args: readonly string[]
  exit: (code: number) => void
}

/**
 * Offers the way to end the application. The address that `args` name is in the composed rows too, and
 * no plugin here waits for `ready`, so only `exit` is of use.
 */
export function provideCmdline(root: Context, { exit }: CmdlineOptions): void {
  root.provide('appExit', exit)
}
