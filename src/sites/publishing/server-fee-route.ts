/*
 * Checks a wish from the page, passes it to the server fee client and answers with an object whose
 * `status` tells the page what it got. Nothing is kept between requests: the page brings the order
 * id back to poll for payment. A paid recharge buys no time by itself; that takes a separate
 * purchase.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { type VelquarinServerFeeClient, VelquarinServerFeeError } from 'kvr-plugin-velquarin-provider'
import { z } from 'zod'
import { answerSiteRequest, readSiteRequest } from '../requests.ts'

/**
 * Fractions are allowed here, unlike in months: 0.5 passes, while 0 and 1_000_000.5 don't.
 */
const amount = z.number().positive().max(1_000_000)
const months = z.int().min(1).max(60)

/**
 * Strict objects also reject unknown keys. An order id is limited to 64 word characters or
 * hyphens, so `a/b` fails.
 */
const ServerFeeWish = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('status'), months: months.optional() }),
  z.strictObject({ action: z.literal('recharge'), amount, channel: z.enum(['WECHAT', 'ALIPAY']) }),
  z.strictObject({ action: z.literal('poll'), orderId: z.string().regex(/^[\w-]{1,64}$/) }),
  z.strictObject({ action: z.literal('purchase'), months, amount }),
])

/** How the page buys the server time that sites in the cloud need. */
export async function handleVelquarinServerFeeRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  { client }: { client: VelquarinServerFeeClient },
  reportError: (cause: unknown) => void = () => undefined,
): Promise<void> {
  const wish = await readSiteRequest({ request, response, expectedOrigin }, ServerFeeWish, {
    invalid: 'invalid server fee request',
  })
  if (!wish) return
  // Failures become answers under status 200 as well. Errors of the client's own kind keep their
  // message and go unreported.
  const answer = await carryOut(wish, client).catch((cause) => {
    if (cause instanceof VelquarinServerFeeError) return failure(cause.kind, cause.message)
    reportError(cause)
    return failure('failed', '操作失败，请检查网络后重试。')
  })
  answerSiteRequest(response, 200, answer)
}

async function carryOut(wish: z.infer<typeof ServerFeeWish>, client: VelquarinServerFeeClient): Promise<object> {
  switch (wish.action) {
    case 'status':
      return { status: 'ready', state: await client.status() }
    case 'recharge': {
      const { orderId, codeUrl } = await client.createRecharge(wish.amount, wish.channel)
      return { status: 'order', orderId, codeUrl, channel: wish.channel }
    }
    case 'poll':
      return { status: 'payment', payment: await client.paymentStatus(wish.orderId) }
    case 'purchase': {
      // If this rejects, nothing below runs and the handler answers the failure. Only the reading
      // of the state afterwards may fail quietly.
      await client.purchase(wish.months, wish.amount)
      // What is bought is bought, whether or not its new state can be read.
      const state = await client.status().catch(() => undefined)
      if (!state) return failure('failed', '支付已完成，但积分服务暂时不可用，请稍后刷新查看。')
      return { status: 'purchased', state }
    }
  }
}

function failure(code: VelquarinServerFeeError['kind'], message: string): object {
  return { status: 'error', code, message }
}
