/*
 * Answers the account page's requests about password and WeChat on one private route. A request is
 * parsed, compared with who is signed in now, and then turned by `perform` into calls of the
 * service. `perform` gets asking and signing out as functions, so it never handles the identity
 * itself.
 */
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { askForUser } from './ask-for-user.ts'
import { VELQUARIN_ACCOUNT_ROUTE } from './contracts.ts'
import type { VelquarinAuth } from './identity.ts'
import { registerPrivateRoute } from './private-route.ts'
import { CodeSent, WechatStarted } from './wechat.ts'

/**
 * Every request says for whom the page was drawn, so that a stale page can be told from a current
 * one.
 */
const Asker = z.object({ accountId: z.string(), tenantId: z.string() })
/**
 * `action` decides which other fields must be there. A `change-password` without `code`, for
 * example, fails to parse and is answered with 400.
 */
const AccountRequest = z.discriminatedUnion('action', [
  Asker.extend({ action: z.enum(['load', 'request-password-code', 'start-wechat-binding']) }),
  Asker.extend({
    action: z.literal('change-password'),
    code: z.string(),
    newPassword: z.string(),
    confirmPassword: z.string(),
  }),
  Asker.extend({ action: z.enum(['request-wechat-code', 'cancel-wechat-binding']), state: z.string() }),
  Asker.extend({
    action: z.enum(['authorize-wechat', 'confirm-wechat-binding']),
    state: z.string(),
    code: z.string(),
  }),
])

const Wechat = z.object({ nickname: z.string() })
const Security = z.object({ phone: z.string(), wechat: Wechat.nullable(), cooldownUntil: z.string().optional() })
const Bound = z.object({ bound: Wechat })
const PhoneStep = z.object({ phone: z.string(), expiresAt: z.string() })

/**
 * The shape decides the type of the answer, so each case below can take fields from it without a
 * cast.
 */
type Ask = <S extends z.ZodType>(path: string, shape: S, body?: object) => Promise<z.output<S>>

/** Password and WeChat of whoever is signed in. */
export function serveAccountSecurity(ctx: Context, auth: VelquarinAuth): void {
  registerPrivateRoute(ctx, VELQUARIN_ACCOUNT_ROUTE, {
    POST(body, signal) {
      const request = AccountRequest.safeParse(body).data
      if (!request) return Response.json({ error: 'invalid account request' }, { status: 400 })
      const identity = auth.requestIdentity()
      // Without a principal the comparison of accounts already fails, as the request's `accountId`
      // is a string. So `tenantId` is read only from a principal that exists.
      const principal = auth.reportingPrincipal()
      // The page may still show who was signed in before.
      if (!identity || principal?.accountId !== request.accountId || principal.tenantId !== request.tenantId) {
        return { status: 'error', message: '登录状态已变化，请重新打开账号页面。' }
      }
      // Bound to the identity read above: if another user signs in meanwhile, this request still
      // asks for the one who was checked.
      const ask: Ask = (path, shape, body) => askForUser(auth, path, shape, { body, identity, signal })
      return perform(request, ask, (notice) => auth.invalidateFromGateway(identity, notice))
    },
  })
}

async function perform(
  request: z.output<typeof AccountRequest>,
  ask: Ask,
  signOut: (notice: string) => Promise<void>,
): Promise<object> {
  switch (request.action) {
    case 'load': {
      const { phone, wechat, cooldownUntil } = await ask('user/security', Security)
      // A bound WeChat becomes `{ status: 'bound', nickname }`, and null becomes `{ status:
      // 'unbound' }`.
      const binding = wechat ? { status: 'bound', ...wechat } : { status: 'unbound' }
      return { status: 'ready', profile: { phone }, wechat: binding, cooldownUntil }
    }
    case 'request-password-code':
      return { status: 'code-sent', ...(await ask('user/security/send-sms', CodeSent, {})) }
    case 'change-password': {
      const { code, newPassword, confirmPassword } = request
      // Compared here, before the service is asked, because only one of the two passwords is sent
      // on.
      if (newPassword !== confirmPassword) return { status: 'error', message: '两次输入的密码不一致。' }
      // Must succeed before the sign-out below: if it throws, the user stays signed in with the
      // old password.
      await ask('user/security/password', z.null(), { code, password: newPassword })
      // The service has ended every sign-in of the account.
      await signOut('密码修改成功，请重新登录。')
      return { status: 'password-changed' }
    }
    case 'start-wechat-binding':
      return { status: 'wechat-qr', ...(await ask('wechat/start', WechatStarted, {})) }
    case 'authorize-wechat': {
      const { state, code } = request
      // A WeChat is either bound at once or needs a code sent to the phone first. The service's
      // second answer has no `state`, so it is added for the page, which must send it with the
      // steps that follow.
      const next = await ask('wechat/authorize', z.union([Bound, PhoneStep]), { state, code })
      return 'bound' in next ? { status: 'wechat-bound', ...next.bound } : { status: 'wechat-phone', state, ...next }
    }
    case 'request-wechat-code':
      return { status: 'code-sent', ...(await ask('wechat/send-sms', CodeSent, { state: request.state })) }
    case 'confirm-wechat-binding': {
      const { state, code } = request
      const { bound } = await ask('wechat/bind', Bound, { state, code })
      return { status: 'wechat-bound', ...bound }
    }
    case 'cancel-wechat-binding':
      await ask('wechat/cancel', z.null(), { state: request.state })
      return { status: 'cancelled' }
  }
}
