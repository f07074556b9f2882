import type { ServicesBase } from '../index.ts'
import { read, text } from '../read-body.ts'
import { WechatBindings } from './wechat-bindings.ts'

const PREFIX = '/api/site/v1/user/security'
const PURPOSE = 'password'

/** What protects an account: its phone, its WeChat and its password, which a code to the phone changes. */
export function accountSecurity({ server, accounts, store }: ServicesBase): void {
  const { codes, sessions } = accounts
  const bindings = new WechatBindings(store)
  /** When the next code may be asked for, by account id. */
  const cooldowns = new Map<string, string>()

  server.on(`GET ${PREFIX}`, (call) => {
    const { id, phone } = accounts.signedIn(call).account
    return { phone, wechat: bindings.userOf(id) ?? null, cooldownUntil: cooldowns.get(id) }
  })

  server.on(`POST ${PREFIX}/send-sms`, (call) => {
    const { id, phone } = accounts.signedIn(call).account
    const sent = codes.send(phone, PURPOSE)
    cooldowns.set(id, sent.cooldownUntil)
    return sent
  })

  server.on(`POST ${PREFIX}/password`, async (call) => {
    const { account } = accounts.signedIn(call)
    const { code, password } = await read(call, { code: text, password: text })
    codes.redeem(account.phone, PURPOSE, code)
    await accounts.setPassword(account, password)
    // Whoever knew the old one is out.
    sessions.closeAll(account.id)
  })
}
