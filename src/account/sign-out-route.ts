import type { IncomingMessage, ServerResponse } from 'node:http'
import { answerPrivateRequest, parseEmptyRequest } from '../common/private-route.ts'

const MAX_BODY_BYTES = 64

/** The page asks before it signs the user out. They may be asked themselves, and take their time. */
export async function handleSignOutQuestion(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  mayInterrupt: () => Promise<boolean>,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    POST: {
      body: { maxBytes: MAX_BODY_BYTES, parse: parseEmptyRequest, invalid: 'invalid sign-out question' },
      run: async () => ({ value: { allowed: await mayInterrupt() } }),
      failure: { status: 500, message: 'sign-out question failed' },
    },
  })
}
