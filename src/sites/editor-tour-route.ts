/*
 * Answers a POST that either asks whether the current account has completed the editor tour or
 * records that it has. The body is first checked for its shape, then its account is compared with
 * the one signed in, and only then is a marker file read or written. There is one marker per
 * account below the home folder, and its content decides, not its mere presence.
 */
import { hash } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { error } from '../common/desktop-loopback.ts'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '../common/private-file.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import { hasExactKeys } from '../common/records.ts'
import { readTextIfPresent } from '../common/regular-file.ts'

export const DESKTOP_EDITOR_TOUR_PATH = '/api/desktop/editor-tour'

const MAX_BODY_BYTES = 2048
const LONGEST_ACCOUNT = 256
const COMPLETED = 'done'

interface Wish {
  action: 'read' | 'complete'
  account: string
}

/**
 * Whether an account has seen the tour of the editor. It is kept here because the page's own storage hangs
 * on the port of the web server.
 */
export async function handleEditorTourRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  currentAccount: () => string | undefined,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    POST: {
      body: { maxBytes: MAX_BODY_BYTES, parse: parseWish, invalid: 'invalid editor tour request' },
      async run({ action, account }: Wish) {
        // Compared exactly and before any file is touched. With nobody signed in the current
        // account is undefined, which no text equals.
        if (account !== currentAccount()) return { status: 403, value: error('account changed') }
        const marker = markerOf(account)
        // Awaited before the answer, so `completed: true` is sent only after the marker is
        // written.
        if (action === 'complete')
          await writeFileAtomic(marker, COMPLETED, { mode: PRIVATE_FILE, dirMode: PRIVATE_FOLDER })
        return { value: { completed: action === 'complete' || (await readTextIfPresent(marker)) === COMPLETED } }
      },
      failure: { status: 500, message: 'editor tour preference unavailable' },
    },
  })
}

function parseWish(value: unknown): Wish | undefined {
  // Exactly these two keys: an additional one makes the request invalid.
  if (!hasExactKeys(value, ['action', 'account'])) return undefined
  const { action, account } = value
  if (action !== 'read' && action !== 'complete') return undefined
  // Blanks alone are refused, but an accepted name is passed on untrimmed. 256 characters still
  // pass, 257 do not.
  if (typeof account !== 'string' || !account.trim() || account.length > LONGEST_ACCOUNT) return undefined
  return { action, account }
}

function markerOf(account: string): string {
  // Hashing gives a file name of 64 hex digits, whatever length or characters, slashes included,
  // the account has.
  return path.join(resolveKvrHome(), 'editor-tour', `${hash('sha256', account)}.done`)
}
