import { randomInt } from 'node:crypto'
import { Refusal } from '../server.ts'

const LIFETIME_MS = 5 * 60 * 1000
const COOLDOWN_MS = 60 * 1000
const MAX_TRIES = 5

interface PhoneCode {
  code: string
  sentAt: number
  triesLeft: number
}

/** Codes that prove that somebody has a phone. They are told, never sent. */
export class PhoneCodes {
  /** For tests that wait for the end of one. */
  lifetimeMs = LIFETIME_MS
  cooldownMs = COOLDOWN_MS
  readonly #tell: (line: string) => void
  readonly #sent = new Map<string, PhoneCode>()

  constructor(tell: (line: string) => void) {
    this.#tell = tell
  }

  /** A code counts only for the purpose that it was sent for, such as "login". Answers when the next may be asked for. */
  send(phone: string, purpose: string): { cooldownUntil: string } {
    if (!/^1\d{10}$/.test(phone)) throw new Refusal(400, '请输入正确的手机号。')
    const now = Date.now()
    for (const [key, { sentAt }] of this.#sent) {
      if (now - sentAt >= Math.max(this.lifetimeMs, this.cooldownMs)) this.#sent.delete(key)
    }
    const key = `${purpose} ${phone}`
    const waitMs = (this.#sent.get(key)?.sentAt ?? 0) + this.cooldownMs - now
    if (waitMs > 0) throw new Refusal(429, `获取验证码过于频繁，请 ${Math.ceil(waitMs / 1000)} 秒后再试。`)
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    this.#sent.set(key, { code, sentAt: now, triesLeft: MAX_TRIES })
    this.#tell(`Code for ${phone} (${purpose}): ${code}`)
    return { cooldownUntil: new Date(now + this.cooldownMs).toISOString() }
  }

  /** Refuses a wrong code; a right one counts once. */
  redeem(phone: string, purpose: string, code: string): void {
    const key = `${purpose} ${phone}`
    const sent = this.#sent.get(key)
    if (!sent?.triesLeft || Date.now() - sent.sentAt >= this.lifetimeMs) {
      throw new Refusal(400, '验证码已失效，请重新获取。')
    }
    if (sent.code !== code.trim()) {
      sent.triesLeft -= 1
      throw new Refusal(400, sent.triesLeft ? '验证码错误，请重新输入。' : '验证码错误次数过多，请重新获取。')
    }
    // It stays until the next one may be asked for.
    sent.triesLeft = 0
  }
}
