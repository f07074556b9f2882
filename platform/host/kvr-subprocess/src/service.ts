import type { Readable, Writable } from 'node:stream'

/** The host service `subprocess`: children that never outlive it. */
export interface SubprocessService {
  /** Starts a child and answers at once; throws when it could not start. */
  spawn(spec: SubprocessSpec): SubprocessHandle
  /** The absolute path of a command on the given `PATH`, or of an absolute candidate; rejects when there is none. */
  resolveExecutable(name: string, environment?: Readonly<Record<string, string | undefined>>): Promise<string>
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    subprocess: SubprocessService
  }
}

export interface SubprocessSpec {
  /** The executable first; no shell reads this. */
  argv: readonly string[]
  cwd: string
  /** Laid over what the child inherits; a key without a value removes the variable. */
  env?: Readonly<Record<string, string | undefined>>
  stdio: { stdin: 'ignore' | 'pipe'; stdout: OutputMode; stderr: OutputMode }
  /** Milliseconds between the polite and the forced end of the tree. */
  graceMs: number
  /** Ends the whole tree when it aborts. */
  signal?: AbortSignal
  /**
   * Ends the child, on POSIX, also when the host is killed. For what could go on for ever; others, such as Git, complete
   * their work then.
   */
  isGuarded?: boolean
}

/** A live stream, or the last `maxBytes` bytes to be read at any time. */
export type OutputMode = 'pipe' | { maxBytes: number }

export interface SubprocessHandle {
  readonly stdin?: Writable
  readonly stdout?: Readable
  readonly stderr?: Readable
  readonly collected: { readonly stdout?: CollectedOutput; readonly stderr?: CollectedOutput }
  /** The end of the child itself; its own children may still run. */
  readonly done: Promise<SubprocessExit>
  /** True once nothing of the child's tree runs any more, false when `signal` aborts first. */
  waitForExit(signal?: AbortSignal): Promise<boolean>
  /** Asks for the end of the whole tree; harmless when it has ended. */
  terminate(): void
}

export interface SubprocessExit {
  exitCode: number | null
  signal: NodeJS.Signals | null
}

export interface CollectedOutput {
  /** What is kept from `offset` on; `lossy` when some of it was dropped already. */
  readFrom(offset: number): { text: string; nextOffset: number; lossy: boolean }
}
