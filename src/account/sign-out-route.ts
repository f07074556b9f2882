import type { IncomingMessage, ServerResponse } from 'node:http'
import { isEmptyRequest, isExactRecord } from '../common/desktop-loopback.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import type { AccountLeaving } from './sign-in-contract.ts'

const MAX_BODY_BYTES = 64

/** The page asks before the user leaves their account or organisation. They may be asked themselves, and take their time. */
export async function handleSignOutQuestion(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  mayInterrupt: (by: AccountLeaving) => Promise<boolean>,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    POST: {
      body: { maxBytes: MAX_BODY_BYTES, parse: parseLeaving, invalid: 'invalid sign-out question' },
      run: async (by: AccountLeaving) => ({ value: { allowed: await mayInterrupt(by) } }),
      failure: { status: 500, message: 'sign-out question failed' },
    },
  })
}

function parseLeaving(value: unknown): AccountLeaving | undefined {
  if (isEmptyRequest(value)) return 'sign-out'
  return isExactRecord(value, 'by') && value.by === 'switch-organisation' ? value.by : undefined
}
