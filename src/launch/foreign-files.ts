import { statSync } from 'node:fs'
import { userInfo } from 'node:os'
import path from 'node:path'
import { messageOf } from '../common/message-of.ts'
import { quoteForPosixShell } from '../common/shell-quote.ts'

/**
 * Whether this start with `sudo` would write into the folder of the user who called it. Its files would belong to the
 * administrator from then on, and keep every later start from them.
 */
export function takesOverFiles(userData: string, environment = process.env, user = process.getuid?.()): boolean {
  return user === 0 && environment.SUDO_UID !== undefined && ownerOf(userData) !== 0
}

/** The text of a failure, with the way out where one of these files belongs to somebody else and is the reason. */
export function describeFailure(cause: unknown, userData: string, user = process.getuid?.()): string {
  const text = messageOf(cause)
  const file = refusedFile(cause)
  const isOurs = `${file}${path.sep}`.startsWith(userData + path.sep)
  if (user === undefined || file === undefined || !isOurs || ownerOf(file) === user) return text
  const command = `sudo chown -R ${userInfo().username}: ${quoteForPosixShell(userData)}`
  return `${text}\n\nIt belongs to another user, perhaps since a start with sudo. This gives it back:\n${command}`
}

/** Errors tell of others that lie behind them. */
function refusedFile(cause: unknown): string | undefined {
  if (!(cause instanceof Error)) return undefined
  const { code, path: file } = cause as NodeJS.ErrnoException
  return (code === 'EACCES' || code === 'EPERM') && file ? file : refusedFile(cause.cause)
}

/** Of what can't be seen, or isn't there yet, the folder decides. */
function ownerOf(file: string): number {
  try {
    return statSync(file).uid
  } catch {
    return ownerOf(path.dirname(file))
  }
}
