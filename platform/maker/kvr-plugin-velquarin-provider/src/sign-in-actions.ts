import { z } from 'zod'
import type { AuthSnapshot } from './identity.ts'
import type { SignIn } from './sign-in.ts'

/** What the page asks for: an action, and its fields as the user has typed them. */
export const SignInRequest = z.object({ action: z.string().max(64) }).catchall(z.union([z.string(), z.boolean()]))
export type SignInRequest = z.infer<typeof SignInRequest>

/** Where the service does it, what it gets to know for that, and what is shown when it may have done it. */
const SERVICE_ACTIONS: Record<string, { route: string; fields: string[]; uncertain?: Partial<AuthSnapshot> }> = {
  'password-login': { route: 'POST auth/login', fields: ['account', 'password'] },
  'phone-login': { route: 'POST auth/login/phone', fields: ['phone', 'code'] },
  'select-tenant': { route: 'POST auth/switch-tenant', fields: ['tenantId'] },
  'create-tenant': {
    route: 'POST tenant/create',
    fields: ['companyName', 'officialWebsite', 'sourceTenantId'],
    uncertain: { warning: '创建结果暂不可用，请先确认是否已创建，勿重复提交。' },
  },
  'complete-registration': {
    route: 'POST auth/register/complete',
    fields: ['username', 'password', 'nickname', 'email'],
  },
  'apply-join-tenant': { route: 'POST tenant/join-requests/apply', fields: ['inviteCode', 'remark'] },
  'apply-company': {
    route: 'POST customer-exp-app/auth-apply',
    fields: ['companyName', 'officialSiteAddress'],
    uncertain: { application: 'company' },
  },
}

const PROFILE = 'GET user/profile'
/** What is said when a look at an application has changed nothing. */
const STILL_WAITING: Record<string, string> = {
  submitted: '申请仍在审核中，请稍后再查看。',
  organization: '没有查到您的申请，请先选择入驻方式。',
}
const PhoneCode = z.object({ cooldownUntil: z.iso.datetime() })
const NO_SELECTION = { selection: undefined, warning: undefined }

/** Does what the page asks for, and answers how things stand then. Nothing for an action that there is not. */
export async function act(signIn: SignIn, request: SignInRequest): Promise<AuthSnapshot | undefined> {
  const { action, agreementAccepted } = request
  if (agreementAccepted === false) return signIn.note({ warning: '请先阅读并同意服务协议和隐私协议。' })
  const { selection, tenant, step, application } = signIn.snapshot()
  switch (action) {
    case 'logout':
    case 'cancel-onboarding':
      return signIn.signOut()
    case 'cancel-tenant-selection':
      return tenant ? signIn.note(NO_SELECTION) : signIn.signOut()
    case 'start-tenant-selection':
      return signIn.enter({ action, route: PROFILE }, { selection: 'switch' })
    case 'refresh-onboarding': {
      const next = await signIn.enter({ action, route: PROFILE })
      const warning = next.warning ?? STILL_WAITING[next.step ?? '']
      return warning ? signIn.note({ warning }) : next
    }
    case 'request-phone-code': {
      const question = { action, route: 'POST auth/send-sms', body: { phone: request.phone } }
      return signIn.ask(PhoneCode, question, (sent) => signIn.note({ ...sent, warning: undefined }))
    }
    case 'select-tenant':
      if (selection && request.tenantId === tenant?.id) return signIn.note(NO_SELECTION)
      break
    case 'apply-company':
      if (step === 'organization' && application === 'company') return findCompany(signIn, action)
  }
  const known = Object.hasOwn(SERVICE_ACTIONS, action) && SERVICE_ACTIONS[action]
  if (!known) return undefined
  const body = Object.fromEntries(known.fields.map((name) => [name, request[name]]))
  return signIn.enter({ action, route: known.route, body }, undefined, known.uncertain)
}

/** Nobody knows whether the service has taken the last application. */
async function findCompany(signIn: SignIn, action: string): Promise<AuthSnapshot> {
  const { step, application, warning } = await signIn.enter({ action, route: PROFILE })
  const isMissing = step === 'organization' && !application && !warning
  return isMissing ? signIn.note({ warning: '企业尚未创建，请重新提交。' }) : signIn.snapshot()
}
