/*
 * Shows the state of one AccountSecurity object and passes the user's presses on to it. The object
 * is created at mount and opened in an effect, and its store drives each redraw. Loaded details
 * become two rows, one for WeChat and one for the password; until then there is a progress note or
 * a button to load again. The open dialog gets the same object and state, and messages appear in
 * the panel only while no dialog is open.
 */
import { useStore } from '@kestrove-ai/kvr-client-store'
import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'
import type { ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import { AccountSecurity, type SecurityState } from './account-security.ts'
import { LoginIcon } from './login-field.tsx'
import { PasswordDialog } from './PasswordDialog.tsx'
import { Feedback, Working } from './security-parts.tsx'
import { StatusIcon } from './status-icon.tsx'
import { WechatBindingDialog } from './wechat/WechatBindingDialog.tsx'

/**
 * The ids and the client are read once, at mount. A parent that changes them must also change the
 * key.
 */
interface Props {
  accountId: string
  tenantId: string
  authClient: VelquarinAuthClient
}

/**
 * A fixed id, so only one such panel may be on the page at a time.
 */
const TITLE_ID = 'kvr-vlq-account-security-title'

/** The panel is made anew for another account or organisation. */
export function DesktopAccountSecurity({ accountId, tenantId, authClient }: Props) {
  // The initialiser runs for the first render only. The object therefore survives redraws, and
  // with it a binding that is under way.
  const [security] = useState(() => new AccountSecurity({ accountId, tenantId }, authClient))
  const state = useStore(security.store)
  // Whatever open() returns becomes the cleanup of the effect, which ties its end to the panel's
  // unmounting.
  useEffect(() => security.open(), [security])
  const panel = useRef<HTMLElement>(null)
  // This button disappears once WeChat is bound, which empties the ref. Focus then goes to the
  // panel itself, which can take it thanks to its tabIndex of -1.
  const wechatButton = useRef<HTMLButtonElement>(null)
  const passwordButton = useRef<HTMLButtonElement>(null)
  // Busy names the work in progress, such as 'wechat-start', so one button can show its own
  // progress while the others are merely disabled.
  const { busy, details, wechat, isPasswordOpen } = state

  // Details are looked at before busy, so rows that are there stay visible during later work. The
  // password button also needs a phone, because the change is verified by text message, and it
  // waits while a WeChat binding is open.
  return (
    <section
      ref={panel}
      className="kvrVlqAccountSettings__card kvrVlqSecurity"
      aria-labelledby={TITLE_ID}
      aria-busy={Boolean(busy)}
      tabIndex={-1}
    >
      <header className="kvrVlqAccountSettings__sectionHeader">
        <div>
          <h3 id={TITLE_ID} className="kvrVlqAccountSettings__cardTitle">
            账号安全
          </h3>
          <p>管理微信绑定与登录密码。</p>
        </div>
      </header>
      {details ? (
        <>
          <Row icon={<LoginIcon name="wechat" size={20} />} title="微信绑定" text={wechatText(details.wechat)}>
            {details.wechat.status === 'bound' ? (
              <span className="kvrVlqSecurity__badge">
                <StatusIcon name="check" size={16} />
                已绑定
              </span>
            ) : details.wechat.status === 'error' ? (
              <button type="button" disabled={Boolean(busy)} onClick={() => void security.load()}>
                重试
              </button>
            ) : (
              <button
                ref={wechatButton}
                type="button"
                aria-haspopup="dialog"
                disabled={Boolean(busy)}
                onClick={() => void security.startWechat()}
              >
                {busy === 'wechat-start' ? <Working>准备中…</Working> : '绑定微信'}
              </button>
            )}
          </Row>
          <Row icon={<LoginIcon name="lock" size={20} />} title="登录密码" text="通过短信验证设置密码">
            <button
              ref={passwordButton}
              type="button"
              aria-haspopup="dialog"
              disabled={Boolean(busy || wechat) || !details.profile.phone}
              onClick={() => security.togglePassword()}
            >
              修改密码
            </button>
          </Row>
        </>
      ) : busy ? (
        <p role="status">
          <Working>正在加载账号信息…</Working>
        </p>
      ) : (
        <button type="button" onClick={() => void security.load()}>
          重新加载
        </button>
      )}
      {!wechat && !isPasswordOpen && <Feedback state={state} />}
      {wechat && (
        <WechatBindingDialog
          security={security}
          state={state}
          wechat={wechat}
          restoreFocus={() => wechatButton.current ?? panel.current}
        />
      )}
      {isPasswordOpen && (
        <PasswordDialog
          security={security}
          state={state}
          restoreFocus={() => passwordButton.current ?? panel.current}
        />
      )}
    </section>
  )
}

/**
 * Picks the second line of the WeChat row. An error shows the service's own message, and any
 * status other than bound or error gets the invitation to bind.
 */
function wechatText({
  status,
  nickname,
  message,
}: NonNullable<SecurityState['details']>['wechat']): string | undefined {
  // With the nickname 小明 this gives 已绑定 · 小明. A missing or empty nickname leaves the bare word
  // without a dangling dot.
  if (status === 'bound') return nickname ? `已绑定 · ${nickname}` : '已绑定'
  return status === 'error' ? message : '将微信与当前账号关联'
}

/**
 * The children are the right-hand side of the row: a badge or the one button that fits the state.
 */
function Row({ icon, title, text, children }: { icon: ReactNode; title: string; text?: string; children: ReactNode }) {
  return (
    <div className="kvrVlqSecurity__row">
      {icon}
      <div>
        <strong>{title}</strong>
        <span>{text}</span>
      </div>
      {children}
    </div>
  )
}
