/*
 * Runs the sign-in with WeChat as a flow of steps held in memory under a random `state`. `start`
 * opens the flow, `authorize` trades the code of the scan for a user, and a WeChat that is bound
 * already finishes there. Otherwise `send-sms` and `bind` prove a phone first and then store the
 * binding. A flow started by somebody signed in has an `owner` and ends in a binding; one without
 * ends in a sign-in.
 */
import { randomBytes } from 'node:crypto'
import type { ServicesBase } from '../index.ts'
import { read, text } from '../read-body.ts'
import { type Call, Refusal } from '../server.ts'
import type { Account } from './accounts.ts'
import { WechatBindings } from './wechat-bindings.ts'
import { type WechatUser, wechatPlatform } from './wechat-platform.ts'

const PREFIX = '/api/site/v1/wechat'
const PURPOSE = 'wechat'
const STEP_MS = 5 * 60 * 1000

interface Flow {
  /** Whose account gets the WeChat; nobody's while somebody signs in with it. */
  owner?: Account
  /** Known once the code was scanned. */
  user?: WechatUser
  expiresAt: number
}

/** Signing in with WeChat, and for whoever is signed in already, binding it to the account. */
export function wechat(base: ServicesBase): void {
  const { server, accounts, store } = base
  const whoScanned = wechatPlatform(base)
  const bindings = new WechatBindings(store)
  const flows = new Map<string, Flow>()

  server.on(`POST ${PREFIX}/start`, (call) => {
    // Abandoned flows are cleared only here, when the next one starts.
    for (const [state, { expiresAt }] of flows) if (expiresAt <= Date.now()) flows.delete(state)
    const state = randomBytes(32).toString('base64url')
    return { state, ...nextStep(state, { owner: callerOf(call) }) }
  })

  server.on(`POST ${PREFIX}/authorize`, async (call) => {
    const { state, code } = await read(call, { state: text, code: text })
    const { owner } = flowOf(call, state)
    // Asked after `flowOf`, because a code is used up by asking: a request with an expired state
    // does not spend it.
    const user = whoScanned(code)
    if (!user) throw new Refusal(400, '微信授权已失效，请重新扫码。')
    const bound = bindings.accountOf(user)
    if (owner && bound && bound !== owner.id) throw new Refusal(409, '该微信已绑定其他账号。')
    // An unbound WeChat needs a phone next. An owner's own number goes back to the page; for
    // anybody else it is undefined and has to be typed in.
    if (!bound) return { ...nextStep(state, { owner, user }), phone: owner?.phone }
    return finish(state, owner, user, accounts.get(bound)!)
  })

  server.on(`POST ${PREFIX}/send-sms`, async (call) => {
    const { state, phone } = await read(call, { state: text, phone: text.default('') })
    // An owner's number wins over the one in the request, and `bind` chooses the same way, so that
    // the code is looked up under the number it was sent to.
    return accounts.codes.send(scannedFlowOf(call, state).owner?.phone ?? phone, PURPOSE)
  })

  server.on(`POST ${PREFIX}/bind`, async (call) => {
    const { state, phone, code } = await read(call, { state: text, phone: text.default(''), code: text })
    const { owner, user } = scannedFlowOf(call, state)
    // Throws on a wrong code, so no account is looked up or bound for a phone that is not proven.
    accounts.codes.redeem(owner?.phone ?? phone, PURPOSE, code)
    const account = owner ?? accounts.ofPhone(phone)
    if (bindings.userOf(account.id)) throw new Refusal(409, '该账号已绑定其他微信。')
    bindings.bind(user, account.id)
    return finish(state, owner, user, account)
  })

  server.on(`POST ${PREFIX}/cancel`, async (call) => {
    flows.delete((await read(call, { state: text })).state)
  })

  function callerOf(call: Call): Account | undefined {
    return call.request.headers.authorization ? accounts.signedIn(call).account : undefined
  }

  function nextStep(state: string, flow: Omit<Flow, 'expiresAt'>): { expiresAt: string } {
    const expiresAt = Date.now() + STEP_MS
    // Replaces the whole flow and gives it five new minutes, so a caller has to pass on `owner`
    // and `user` to keep them.
    flows.set(state, { ...flow, expiresAt })
    return { expiresAt: new Date(expiresAt).toISOString() }
  }

  /** Gone tells the page that only a new scan goes on. */
  function flowOf(call: Call, state: string): Flow {
    const flow = flows.get(state)
    // Owners are compared as objects, not by id. In a sign-in both sides are undefined, so a
    // request that suddenly comes with an account is refused as well.
    if (!flow || flow.expiresAt <= Date.now() || flow.owner !== callerOf(call)) {
      throw new Refusal(410, '本次微信授权已过期，请重新扫码。')
    }
    return flow
  }

  function scannedFlowOf(call: Call, state: string): Flow & { user: WechatUser } {
    const { user, ...flow } = flowOf(call, state)
    if (!user) throw new Refusal(400, '请先使用微信扫码。')
    return { ...flow, user }
  }

  function finish(state: string, owner: Account | undefined, user: WechatUser, account: Account) {
    // The state works once: a repeated request gets the 410 of `flowOf`.
    flows.delete(state)
    return owner ? { bound: user } : { signIn: accounts.signIn(account) }
  }
}
