/*
 * Holds the parts that the dialogs of the account's security are built from. What they show comes
 * from `state`; typing and the button for a code go to `security`, and the outcome returns through
 * `state`. One notice, `CODE_SENT`, is shown by `CodeField`, and `Feedback` leaves it out, so that
 * it doesn't appear twice.
 */
import type { ReactNode } from 'react'
import type { AccountSecurity, SecurityState } from './account-security.ts'
import { LoginIcon } from './login-field.tsx'
import { numberField } from './plain-number.ts'
import { StatusIcon } from './status-icon.tsx'
import { useSecondsUntil } from './use-auth.ts'
import { CODE_SENT } from './wechat/wechat-flow.ts'

/** What both dialogs of the account's security get. */
export interface SecurityDialogProps {
  security: AccountSecurity
  state: SecurityState
  restoreFocus(): Element | null
}

/**
 * Ties the notice to the input through `aria-describedby`, which is set only while the notice is
 * there.
 */
const SENT_ID = 'kvr-vlq-security-code-sent'

/**
 * The ids are fixed, so only one of these may be on the page at a time.
 */
export function CodeField({
  security,
  state,
  disabled = false,
}: Omit<SecurityDialogProps, 'restoreFocus'> & { disabled?: boolean }) {
  const { busy, code, notice, cooldownUntil } = state
  // Rounded up: with 29.2 seconds to go the button says 30, and it stays disabled until none are
  // left.
  const left = useSecondsUntil(cooldownUntil)
  const isSent = notice === CODE_SENT
  return (
    <div className="kvrVlqSecurity__field">
      <label htmlFor="kvr-vlq-security-code">短信验证码</label>
      <div>
        <input
          id="kvr-vlq-security-code"
          data-modal-initial-focus
          inputMode="numeric"
          autoComplete="one-time-code"
          required
          minLength={4}
          maxLength={8}
          pattern="[0-9]{4,8}"
          title="4–8 位数字"
          placeholder="输入手机收到的验证码"
          aria-describedby={isSent ? SENT_ID : undefined}
          disabled={Boolean(busy) || disabled}
          value={code}
          {...numberField((code) => security.edit({ code }))}
        />
        <button type="button" disabled={Boolean(busy) || disabled || left > 0} onClick={() => void security.sendCode()}>
          {busy === 'sms' ? <Working>发送中…</Working> : left > 0 ? `${left} 秒后重发` : '获取验证码'}
        </button>
      </div>
      {isSent && (
        <small id={SENT_ID} role="status">
          {notice}
        </small>
      )}
    </div>
  )
}

/**
 * Shows the number only in its masked form.
 */
export function PhoneSummary({ phone }: { phone: string }) {
  return (
    <div className="kvrVlqSecurity__phone">
      <LoginIcon name="phone" size={20} />
      <div>
        <span>当前绑定手机号</span>
        <strong>{maskPhone(phone)}</strong>
      </div>
      <span className="kvrVlqSecurity__tag">接收验证码</span>
    </div>
  )
}

export function maskPhone(phone: string): string {
  // 13900001111 becomes 139****1111. Anything but exactly eleven digits doesn't match and is
  // returned unchanged.
  return phone.replace(/^(\d{3})\d{4}(\d{4})$/, '$1****$2')
}

/** How the last request went. That a code was sent stands beside its field. */
export function Feedback({ state: { error, notice } }: { state: SecurityState }) {
  // An error and a notice can stand together; `alert` interrupts a reader, `status` waits.
  return (
    <>
      {error && (
        <p role="alert" className="kvrVlqSecurity__feedback">
          <StatusIcon name="info" size={16} />
          {error}
        </p>
      )}
      {notice && notice !== CODE_SENT && (
        <p role="status" className="kvrVlqSecurity__feedback">
          <StatusIcon name="check" size={16} />
          {notice}
        </p>
      )}
    </>
  )
}

/**
 * Replaces the words of a button while its request runs.
 */
export function Working({ children }: { children: ReactNode }) {
  return (
    <>
      <StatusIcon name="loading" size={16} />
      {children}
    </>
  )
}
