import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { askForUser } from './ask-for-user.ts'
import { VELQUARIN_USAGE_ROUTE } from './contracts.ts'
import type { VelquarinAuth } from './identity.ts'
import { registerPrivateRoute } from './private-route.ts'

const Balance = z.union([z.number(), z.string()])
const Usage = z.object({
  accountBalance: Balance,
  packageDetails: z.array(
    z.object({ categoryCode: z.string(), categoryName: z.string(), balance: Balance, unit: z.string() }),
  ),
})

/** What is left of what the signed-in organisation has paid for. */
export function serveUsage(ctx: Context, auth: VelquarinAuth): void {
  registerPrivateRoute(ctx, VELQUARIN_USAGE_ROUTE, {
    GET(_body, signal) {
      const identity = auth.requestIdentity()
      if (!identity) return Response.json({ status: 'error', message: '请先登录。' }, { status: 401 })
      return askForUser(auth, 'user/usage', Usage, { identity, signal })
    },
  })
}
