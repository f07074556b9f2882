/*
 * Keeps orders and server times in one table and moves money between them through the
 * organisation's balance. An order is created by a signed-in client and paid on a page that is
 * reached by the order's id, which raises the balance. A purchase then lowers the balance and
 * moves the expiry date forward. The routes under server-fee go through the local helper on, which
 * authorizes the call first; the two pay routes are registered directly and ask for no sign-in.
 */
import { randomBytes } from 'node:crypto'
import { z } from 'zod'
import type { Account } from '../accounts/accounts.ts'
import { balancesOf } from '../accounts/usage.ts'
import type { ServicesBase } from '../index.ts'
import { sendPage } from '../plain-page.ts'
import { read } from '../read-body.ts'
import { type Call, Refusal } from '../server.ts'

const TABLE = 'fees'
const MONTHLY_PRICE = 100
const CHANNEL_NAMES = { WECHAT: '微信支付', ALIPAY: '支付宝' }

interface Order {
  tenantId: string
  amount: number
  channel: keyof typeof CHANNEL_NAMES
  paidAt?: string
}

interface Fees {
  orders: Record<string, Order>
  /** Until when each organisation has its server. */
  servers: Record<string, string>
}

/**
 * Shared by orders and purchases. Zero and negative sums are refused, fractions are allowed.
 */
const amount = z.number().positive().max(1_000_000)

/** Server time is bought by the month from an organisation's balance, and the balance is filled by orders that a person pays. */
export function fees({ server, store, accounts, tell, url }: ServicesBase): void {
  const { orders, servers } = store.table<Fees>(TABLE, () => ({ orders: {}, servers: {} }))

  // Splits 'POST /orders' into method and path. 'GET ' leaves an empty path and so stands for the
  // address of server-fee itself.
  const on = (route: string, handler: (call: Call, tenantId: string, account: Account) => unknown) => {
    const [method, place] = route.split(' ')
    server.on(`${method} /api/site/v1/server-fee${place}`, (call) => {
      const { account, tenant } = accounts.authorize(call)
      return handler(call, tenant.id, account)
    })
  }

  on('GET ', (_call, tenantId) => stateOf(tenantId))
  on('POST /orders', async (call, tenantId) => {
    const order = await read(call, { amount, channel: z.enum(['WECHAT', 'ALIPAY']) })
    const orderId = randomBytes(16).toString('hex')
    orders[orderId] = { tenantId, ...order }
    store.save(TABLE)
    const codeUrl = `${url()}/pay/${orderId}`
    tell(`An order of ${order.amount} waits for its payment. To pay, open ${codeUrl}`)
    return { orderId, codeUrl }
  })
  on('GET /orders/:id', ({ params }, tenantId) => {
    const order = orderOf(params.id!)
    if (order.tenantId !== tenantId) throw new Refusal(403, '此订单属于其他企业。')
    return { orderId: params.id, status: order.paidAt ? 'PAID' : 'PENDING', amount: order.amount, paidAt: order.paidAt }
  })
  on('POST /purchases', async (call, tenantId, account) => {
    const { months, amount: offered } = await read(call, { months: z.int().min(1).max(60), amount })
    if (accounts.organisations.get(tenantId)?.members[account.id] !== 'admin') {
      throw new Refusal(403, '只有企业管理员可以购买云服务器，请联系管理员。')
    }
    // The client sends the price it has shown. Three months must come with exactly 300, so nobody
    // pays a sum they have not seen.
    if (offered !== months * MONTHLY_PRICE) throw new Refusal(409, '价格已变化，请刷新后重试。')
    // From here to the end nothing is awaited, so two purchases at once cannot both spend the same
    // balance.
    const { balances, save } = balancesOf(store, tenantId)
    if (balances.accountBalance < offered) throw new Refusal(402, '积分不足，请先充值。')
    balances.accountBalance = cents(balances.accountBalance - offered)
    save()
    const { active, expireTime } = stateOf(tenantId)
    // A running server is extended from its expiry, so no paid time is lost; an expired or new one
    // starts now. Two months on top of 10 March give 10 May.
    servers[tenantId] = monthsAfter(active ? new Date(expireTime!) : new Date(), months).toISOString()
    store.save(TABLE)
  })

  // The address of the payment code. Opening it pays nothing yet.
  server.on('GET /pay/:id', (call) => {
    const order = orderOf(call.params.id!)
    const sum = `<h1>${CHANNEL_NAMES[order.channel]}：${order.amount} 元</h1>`
    const button = '<form method="post"><button>确认支付</button></form>'
    return sendPage(call, '充值', sum + (order.paidAt ? '<p>已支付，可以返回客户端。</p>' : button))
  })
  server.on('POST /pay/:id', (call) => {
    const order = orderOf(call.params.id!)
    // Sending the form twice credits the order once. The second request gets the same page.
    if (!order.paidAt) {
      order.paidAt = new Date().toISOString()
      store.save(TABLE)
      const { balances, save } = balancesOf(store, order.tenantId)
      balances.accountBalance = cents(balances.accountBalance + order.amount)
      save()
    }
    return sendPage(call, '充值', '<h1>支付成功</h1><p>可以返回客户端。</p>')
  })

  function stateOf(tenantId: string) {
    // Null means never bought. A past date stays in the answer, with active false.
    const expireTime = servers[tenantId] ?? null
    const active = expireTime !== null && Date.parse(expireTime) > Date.now()
    return {
      active,
      expireTime,
      balance: balancesOf(store, tenantId).balances.accountBalance,
      monthlyPrice: MONTHLY_PRICE,
    }
  }

  function orderOf(id: string): Order {
    // Without the own-property check, an id such as 'constructor' would find something inherited
    // from Object.
    const order = Object.hasOwn(orders, id) && orders[id]
    if (!order) throw new Refusal(404, '订单不存在。')
    return order
  }
}

/**
 * Takes away what binary fractions add: 0.1 + 0.2 gives 0.30000000000000004, which becomes 0.3.
 */
function cents(sum: number): number {
  return Math.round(sum * 100) / 100
}

/** The same day of a later month, or its last when it has none. */
function monthsAfter(start: Date, months: number): Date {
  // A day that the month lacks runs over into the next one: 31 January plus one month becomes 3
  // March in a common year. The day has then changed, and setting it to 0 goes back to 28
  // February.
  const date = new Date(start)
  date.setUTCMonth(date.getUTCMonth() + months)
  if (date.getUTCDate() !== start.getUTCDate()) date.setUTCDate(0)
  return date
}
