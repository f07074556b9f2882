/*
 * Shows the binding of a WeChat to the account as a dialog with two steps, scanning and verifying
 * the phone. It keeps no state of its own: what it draws follows from the state and wechat props
 * and from the time left, and its buttons call security to start, confirm or cancel. When
 * wechat.status turns from 'wechat-qr' to 'wechat-phone', the description, the step list, the
 * content and the main button all move to the second step.
 */
import type { ReactNode } from 'react'
import { AccountSecurityDialog } from '../AccountSecurityDialog.tsx'
import type { SecurityState } from '../account-security.ts'
import { CodeField, Feedback, PhoneSummary, type SecurityDialogProps, Working } from '../security-parts.tsx'
import { StatusIcon } from '../status-icon.tsx'
import { useSecondsUntil } from '../use-auth.ts'
import { WechatFrame } from './wechat-frame.tsx'

interface Props extends SecurityDialogProps {
  /**
   * Never null here, so the dialog can be drawn only while a binding is under way.
   */
  wechat: NonNullable<SecurityState['wechat']>
}

/** Binds a WeChat to the account: first it is scanned, then the account's phone is verified. */
export function WechatBindingDialog({ security, state, wechat, restoreFocus }: Props) {
  const { phase } = state
  // Any request blocks the footer buttons, while the particular name in state.busy decides which
  // of them shows progress.
  const isBusy = Boolean(state.busy)
  // Also decides how a failure looks. While scanning, a failed phase replaces the code with a
  // notice; at the phone step the form stays, so the user can correct the code and confirm again.
  const isPhoneStep = wechat.status === 'wechat-phone'
  // A binding without expiresAt never counts as expired. Once expired, even the phone step loses
  // its confirm button and offers a new scan instead.
  const isExpired = useSecondsUntil(wechat.expiresAt) === 0 && wechat.expiresAt !== undefined
  // Only affects the button for scanning again, which becomes the primary one with another label.
  // In the content, a scan that has both failed and expired is shown as failed, because that case
  // is asked first.
  const isOver = isExpired || phase === 'failed'
  return (
    <AccountSecurityDialog
      title="绑定微信"
      description={isPhoneStep ? '微信已授权，验证手机号后即可完成绑定。' : '使用微信扫一扫，将微信与当前账号关联。'}
      busy={isBusy}
      focusKey={wechat.status}
      restoreFocus={restoreFocus}
      onClose={() => security.cancelWechat()}
      onSubmit={() => void security.confirmWechat()}
      footer={
        <>
          <button type="button" disabled={isBusy} onClick={() => security.cancelWechat()}>
            取消绑定
          </button>
          {isPhoneStep && !isExpired ? (
            <button type="submit" data-primary="" disabled={isBusy}>
              {state.busy === 'wechat-confirm' ? <Working>绑定中…</Working> : '确认绑定'}
            </button>
          ) : (
            <button
              type="button"
              data-primary={isOver ? '' : undefined}
              disabled={isBusy}
              onClick={() => void security.startWechat()}
            >
              <StatusIcon name={state.busy === 'wechat-start' ? 'loading' : 'refresh'} size={16} />
              {isOver ? '重新扫码' : '刷新二维码'}
            </button>
          )}
        </>
      }
    >
      <ol className="kvrVlqSecurity__steps" aria-label="微信绑定步骤">
        <li aria-current={isPhoneStep ? undefined : 'step'}>
          <span>{isPhoneStep ? <StatusIcon name="check" size={16} /> : 1}</span>
          <div>
            <strong>扫码授权</strong>
            <span>使用微信扫一扫</span>
          </div>
        </li>
        <li aria-current={isPhoneStep ? 'step' : undefined}>
          <span>2</span>
          <div>
            <strong>验证手机号</strong>
            <span>确认绑定当前账号</span>
          </div>
        </li>
      </ol>
      {!isPhoneStep && phase === 'authorizing' ? (
        <Status icon="loading" title="正在确认微信授权…">
          授权确认后将自动进入下一步，请稍候。
        </Status>
      ) : !isPhoneStep && phase === 'failed' ? (
        <Status icon="info" title="微信绑定尚未完成">
          请查看下方原因，然后重新扫码。
        </Status>
      ) : isExpired ? (
        <Status icon="refresh" title="本次绑定已过期">
          重新扫码即可继续绑定。
        </Status>
      ) : wechat.status === 'wechat-qr' ? (
        <>
          <WechatFrame key={wechat.state} title="微信绑定二维码" src={wechat.url} tabIndex={-1}>
            <StatusIcon name="loading" />
            <span>正在加载微信二维码…</span>
          </WechatFrame>
          <small>请在手机上确认授权，再回来完成手机号验证。</small>
        </>
      ) : (
        <>
          <h3>验证当前账号</h3>
          <PhoneSummary phone={wechat.phone} />
          <CodeField security={security} state={state} />
        </>
      )}
      <Feedback state={state} />
      {isPhoneStep && !isExpired && (
        <button
          type="button"
          className="kvrVlqSecurity__again"
          disabled={isBusy}
          onClick={() => void security.startWechat()}
        >
          <StatusIcon name="refresh" size={16} />
          重新扫码
        </button>
      )}
    </AccountSecurityDialog>
  )
}

/**
 * Takes the place of the code or the form while there is nothing to scan or type. It has no error
 * text, since Feedback is drawn below the content in every case.
 */
function Status({
  icon,
  title,
  children,
}: {
  /**
   * Limited to the three icons that the cases above use.
   */
  icon: 'loading' | 'info' | 'refresh'
  title: string
  children: ReactNode
}) {
  return (
    <div className="kvrVlqSecurity__status">
      <StatusIcon name={icon} />
      <div role="status">
        <strong>{title}</strong>
        <p>{children}</p>
      </div>
    </div>
  )
}
