import { setTimeout as delay } from 'node:timers/promises'
import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'

export interface RefTransaction {
  /** "start", the changes and "prepare", each on a line; never "commit". */
  input: string
  /** Looks once more, while Git holds the locks of all references. A failure leaves them as they are. */
  prepared(): Promise<void>
}

export interface TransactionEnd {
  /** From then on the references may have changed. */
  isCommitSent: boolean
  failure?: { cause: unknown }
}

const POLL_MS = 10

/** Leads "update-ref --stdin" through both phases. Never fails: the answer tells. */
export async function driveTransaction(
  handle: SubprocessHandle,
  { input, prepared }: RefTransaction,
  assertActive: () => void,
): Promise<TransactionEnd> {
  const { stdin, done, collected } = handle
  let hasEnded = false
  const end = () => {
    hasEnded = true
  }
  done.then(end, end)
  try {
    if (!stdin) throw new Error('Git transaction stdin unavailable')
    stdin.write(input)
    while (!hasAnswered(collected.stdout?.readFrom(0).text, 'prepare')) {
      if (hasEnded) return { isCommitSent: false }
      assertActive()
      await delay(POLL_MS)
    }
    await prepared()
    assertActive()
    stdin.end('commit\n')
    return { isCommitSent: true }
  } catch (cause) {
    if (stdin && !stdin.destroyed) stdin.end('abort\n')
    return { isCommitSent: false, failure: { cause } }
  }
}

export function hasAnswered(output: string | undefined, step: 'prepare' | 'commit'): boolean {
  return new RegExp(`^${step}: ok\\r?$`, 'm').test(output ?? '')
}
