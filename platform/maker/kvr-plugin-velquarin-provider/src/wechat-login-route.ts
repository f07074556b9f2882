import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { type AccountService, ServiceSignIn } from './account-service.ts'
import { VELQUARIN_WECHAT_LOGIN_ROUTE } from './contracts.ts'
import { MakerServiceError } from './maker-service.ts'
import { registerPrivateRoute } from './private-route.ts'
import { CodeSent, WechatStarted } from './wechat.ts'

const LoginRequest = z.discriminatedUnion('action', [
  z.object({ action: z.literal('start'), agreementAccepted: z.literal(true) }),
  z.object({ action: z.literal('authorize'), state: z.string(), code: z.string() }),
  z.object({ action: z.literal('send-code'), state: z.string(), phone: z.string() }),
  z.object({ action: z.literal('bind-phone'), state: z.string(), phone: z.string(), code: z.string() }),
  z.object({ action: z.literal('cancel'), state: z.string() }),
])

const Done = z.object({ signIn: ServiceSignIn })
const PhoneStep = z.object({ expiresAt: z.string() })
const GONE = 410

/** Signs in with WeChat. The page sees each step, and never the sign-in that comes of it: `enter` gets that. */
export function serveWechatLogin(
  ctx: Context,
  service: AccountService,
  enter: (signIn: ServiceSignIn) => unknown,
): void {
  registerPrivateRoute(ctx, VELQUARIN_WECHAT_LOGIN_ROUTE, {
    async POST(body, signal) {
      const request = LoginRequest.safeParse(body).data
      if (!request) return Response.json({ error: 'invalid WeChat sign-in request' }, { status: 400 })
      try {
        return await perform(request, signal)
      } catch (cause) {
        if (!(cause instanceof MakerServiceError) || cause.status !== GONE) throw cause
        return { status: 'error', message: cause.message, restartRequired: true }
      }
    },
  })

  async function perform(request: z.output<typeof LoginRequest>, signal: AbortSignal): Promise<object> {
    const { action, ...body } = request
    const ask = <S extends z.ZodType>(expected: S, route: string) =>
      service.ask(expected, { action, route, body, signal })
    switch (request.action) {
      case 'start':
        return { status: 'qr', ...(await ask(WechatStarted, 'POST wechat/start')) }
      case 'authorize': {
        const next = await ask(z.union([Done, PhoneStep]), 'POST wechat/authorize')
        if ('signIn' in next) return finish(next.signIn)
        return { status: 'phone', state: request.state, ...next }
      }
      case 'send-code':
        return { status: 'code-sent', ...(await ask(CodeSent, 'POST wechat/send-sms')) }
      case 'bind-phone':
        return finish((await ask(Done, 'POST wechat/bind')).signIn)
      case 'cancel':
        await ask(z.null(), 'POST wechat/cancel')
        return { status: 'cancelled' }
    }
  }

  async function finish(signIn: ServiceSignIn): Promise<object> {
    await enter(signIn)
    return { status: 'continue' }
  }
}
