import type { ServicesBase } from '../index.ts'
import { read, text } from '../read-body.ts'
import { type Call, Refusal } from '../server.ts'

const LOGIN = 'login'

/** Signing in and out, registration and the choice of an organisation. */
export function accountRoutes({ server, accounts, tell, url }: ServicesBase): void {
  const { codes, sessions, organisations } = accounts
  const on = (route: string, handler: (call: Call) => unknown) => {
    const [method, path] = route.split(' ')
    server.on(`${method} /api/site/v1/${path}`, handler)
  }

  on('POST auth/login', async (call) => {
    const { account, password } = await read(call, { account: text, password: text })
    return accounts.signIn(await accounts.byPassword(account.trim(), password))
  })
  on('POST auth/send-sms', async (call) => codes.send((await read(call, { phone: text })).phone.trim(), LOGIN))
  on('POST auth/login/phone', async (call) => {
    const { phone, code } = await read(call, { phone: text, code: text })
    codes.redeem(phone.trim(), LOGIN, code)
    return accounts.signIn(accounts.ofPhone(phone.trim()))
  })
  on('POST auth/logout', (call) => sessions.close(accounts.signedIn(call).token))

  // Whoever keeps asking stays signed in.
  on('GET user/profile', (call) => {
    const { session } = accounts.signedIn(call)
    sessions.prolong(session)
    return accounts.describe(session)
  })
  on('GET auth/tenant-list', (call) => organisations.of(accounts.signedIn(call).account.id))
  on('POST auth/switch-tenant', async (call) => {
    const { account, token } = accounts.signedIn(call)
    const { tenantId } = await read(call, { tenantId: text })
    if (!organisations.of(account.id).some(({ id }) => id === tenantId)) {
      throw new Refusal(403, '您不属于该企业，请重新选择。')
    }
    sessions.close(token)
    return accounts.signIn(account, tenantId)
  })
  on('POST tenant/create', async (call) => {
    const { account, session } = accounts.signedIn(call)
    const body = await read(call, { companyName: text, officialWebsite: text.default(''), sourceTenantId: text })
    if (!organisations.of(account.id).some(({ id }) => id === body.sourceTenantId)) {
      throw new Refusal(403, '请先选择您所属的企业。')
    }
    const { id } = organisations.found(body.companyName, body.officialWebsite, account.id)
    return { ...accounts.describe(session), createdTenantId: id }
  })

  on('POST auth/register/complete', async (call) => {
    const { account, session } = accounts.signedIn(call)
    const body = await read(call, { username: text, password: text, nickname: text, email: text.default('') })
    await accounts.completeRegistration(account, { ...body, name: body.nickname })
    return accounts.describe(session)
  })
  on('POST tenant/join-requests/apply', async (call) => {
    const { account, session } = accounts.signedIn(call)
    const { inviteCode, remark } = await read(call, { inviteCode: text, remark: text.default('') })
    const { id } = organisations.applyToJoin(account.id, inviteCode, remark)
    tellOfApplication(id, account.phone)
    return accounts.describe(session)
  })
  on('POST customer-exp-app/auth-apply', async (call) => {
    const { account, session } = accounts.signedIn(call)
    const { companyName, officialSiteAddress } = await read(call, {
      companyName: text,
      officialSiteAddress: text.default(''),
    })
    if (organisations.reviewsCompanies) {
      tellOfApplication(organisations.applyForCompany(account.id, companyName, officialSiteAddress).id, account.phone)
    } else {
      organisations.found(companyName, officialSiteAddress, account.id)
    }
    return accounts.describe(session)
  })
  server.on('GET /applications/:id/approve', ({ params }) => organisations.approve(params.id!))

  function tellOfApplication(id: string, phone: string): void {
    tell(`${phone} applies for an organisation. To approve, open ${url()}/applications/${id}/approve`)
  }
}
