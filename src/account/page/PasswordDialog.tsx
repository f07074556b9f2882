/*
 * Draws the dialog in which a user sets a new password. It holds no typed text itself: each
 * keystroke goes to security.edit and comes back through state, and submitting hands over to
 * security.changePassword. Cancelling and closing both go through security.togglePassword, which
 * also empties what was typed. While a step is busy, both password inputs and both buttons are
 * disabled.
 */
import { useRef } from 'react'
import { AccountSecurityDialog } from './AccountSecurityDialog.tsx'
import { CodeField, Feedback, PhoneSummary, type SecurityDialogProps, Working } from './security-parts.tsx'

const MISMATCH_ID = 'kvr-vlq-security-mismatch'

/** Sets a new password; a code to the account's phone stands for the old one. */
export function PasswordDialog({ security, state, restoreFocus }: SecurityDialogProps) {
  const { busy, details, password, confirmPassword, isMismatch } = state
  const confirmField = useRef<HTMLInputElement>(null)
  const submit = () => {
    void security.changePassword()
    // changePassword makes the same comparison and sends nothing on a mismatch; it raises
    // isMismatch, which draws the alert below. The focus then goes to the second entry, the one to
    // type again.
    if (password !== confirmPassword) confirmField.current?.focus()
  }
  // Both password inputs spread this, so their limits can't drift apart: 6 to 20 characters,
  // required, and marked as new so that the browser doesn't offer the stored password.
  const rules = {
    type: 'password',
    autoComplete: 'new-password',
    required: true,
    minLength: 6,
    maxLength: 20,
    disabled: Boolean(busy),
  }
  return (
    <AccountSecurityDialog
      title="修改密码"
      description="验证手机号后，为当前账号设置新密码。"
      busy={Boolean(busy)}
      focusKey="password"
      restoreFocus={restoreFocus}
      onClose={() => security.togglePassword()}
      onSubmit={submit}
      footer={
        <>
          <button type="button" disabled={Boolean(busy)} onClick={() => security.togglePassword()}>
            取消修改
          </button>
          <button type="submit" data-primary="" disabled={Boolean(busy)}>
            {busy === 'password' ? <Working>保存中…</Working> : '确认修改'}
          </button>
        </>
      }
    >
      <PhoneSummary phone={details?.profile.phone ?? ''} />
      <CodeField security={security} state={state} />
      <label className="kvrVlqSecurity__field">
        新密码
        <input
          {...rules}
          placeholder="设置 6–20 个字符的新密码"
          value={password}
          onChange={({ target }) => security.edit({ password: target.value })}
        />
      </label>
      <label className="kvrVlqSecurity__field">
        确认新密码
        <input
          ref={confirmField}
          {...rules}
          placeholder="再次输入新密码"
          aria-invalid={isMismatch}
          aria-describedby={isMismatch ? MISMATCH_ID : undefined}
          value={confirmPassword}
          onChange={({ target }) => security.edit({ confirmPassword: target.value })}
        />
      </label>
      {isMismatch && (
        <p role="alert" id={MISMATCH_ID} className="kvrVlqSecurity__feedback">
          两次输入的密码不一致
        </p>
      )}
      <small>修改成功后，请使用新密码重新登录。</small>
      <Feedback state={state} />
    </AccountSecurityDialog>
  )
}
