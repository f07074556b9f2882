import type {} from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { GATEWAY_API_KEY_VARIABLE } from './contracts.ts'
import type { AuthSnapshot, ReportingIdentity } from './identity.ts'
import type { PageSignIn } from './serve-sign-in.ts'

/**
 * One identity for the life of the process, taken from the environment: `VELQUARIN_ACCOUNT_ID`, its
 * gateway key and, if it is not the account's own, `VELQUARIN_TENANT_ID`. Nothing without them.
 */
export function environmentIdentity(ctx: Context): ReportingIdentity | undefined {
  const launch = ctx.get('launchEnvironment')
  const read = (name: string) => (launch ? launch.get(name)?.value : process.env[name])?.trim()
  const accountId = read('VELQUARIN_ACCOUNT_ID')
  const token = read(GATEWAY_API_KEY_VARIABLE)
  if (!accountId || !token) return undefined
  const tenantId = read('VELQUARIN_TENANT_ID') || accountId
  return Object.freeze({ accountId, tenantId, token, expiresAt: '9999-12-31T23:59:59.999Z' })
}

/** A sign-in that never changes: that of the identity, or nobody's. */
export function fixedSignIn(identity?: ReportingIdentity): PageSignIn {
  const principal = identity && { accountId: identity.accountId, tenantId: identity.tenantId }
  const snapshot: AuthSnapshot = principal
    ? {
        status: 'authenticated',
        user: { id: principal.accountId },
        // Nobody says how it is called.
        tenant: { id: principal.tenantId, name: principal.tenantId, roleName: '' },
      }
    : { status: 'signed-out' }
  return {
    snapshot: () => snapshot,
    requestIdentity: () => identity,
    isCurrentRequest: (other) => Boolean(identity) && other === identity,
    subscribeRequestInvalidation: () => () => {},
    reportingIdentity: () => identity,
    // Without the token: this one is written into reports.
    reportingPrincipal: () => principal,
    automationIdentity: () => principal,
    automationIdentityLoading: () => false,
    async invalidateFromGateway() {},
    subscribe: () => () => {},
    refresh: async () => snapshot,
    act: async () => ({ ...snapshot, warning: '当前账号由启动环境指定，不能在这里更改。' }),
  }
}
