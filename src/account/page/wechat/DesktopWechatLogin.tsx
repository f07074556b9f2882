/*
 * Draws signing in with WeChat on the desktop: a code to scan, then a phone form if the service
 * asks for one. What is shown comes from the store of one WechatLogin, and clicks and typing go
 * back to it as method calls that change that store. Agreeing opens the login, while withdrawing
 * the agreement or unmounting closes it. DesktopWechatLogin works out from flow, phase and expiry
 * which step is due, and hands the state and a single error text down to it.
 */
import { useStore } from '@kestrove-ai/kvr-client-store'
import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'
import type { ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import { CHINESE_RULES } from '../field-rules.ts'
import { Field, LoginIcon } from '../login-field.tsx'
import { numberField } from '../plain-number.ts'
import { StatusIcon } from '../status-icon.tsx'
import { useSecondsUntil } from '../use-auth.ts'
import { WechatFrame } from './wechat-frame.tsx'
import { WechatLogin, type WechatLoginState } from './wechat-login.ts'

interface Props {
  /** Nothing can be scanned before the user has agreed. */
  agreement: boolean
  authClient: VelquarinAuthClient
  /**
   * A message from outside. It gives way to the login's own errors, and goes once the phone step
   * is reached or the user restarts.
   */
  warning?: string
}

/**
 * Has no anchors because the input's pattern attribute matches the whole value anyway; the test on
 * the send button adds them. 13911112222 fits, 12911112222 does not.
 */
const PHONE = '1[3-9][0-9]{9}'

export function DesktopWechatLogin({ agreement, authClient, warning }: Props) {
  // Made once per mount, so an authClient passed later is not taken up.
  const [login] = useState(() => new WechatLogin(authClient))
  const state = useStore(login.store)
  const [dismissedWarning, setDismissedWarning] = useState<string>()
  // open returns its own clean-up, which React runs when the agreement is withdrawn or the
  // component goes. Agreeing again therefore starts with a fresh code.
  useEffect(() => (agreement ? login.open() : undefined), [login, agreement])
  const { flow, phase, busy, isContinuing } = state
  // A flow without expiresAt never counts as expired.
  const isExpired = useSecondsUntil(flow?.expiresAt) === 0 && flow?.expiresAt !== undefined
  const isOver = isExpired || phase === 'failed'
  // An expired or failed phone step falls back to the scan side, where the reason and the way to a
  // new scan are shown.
  const isPhoneStep = flow?.status === 'phone' && !isOver
  // Dismissal goes by text: the same warning stays hidden after a restart, a different one shows
  // again.
  const knownWarning = flow?.status === 'phone' || warning === dismissedWarning ? '' : warning
  const error = state.error || knownWarning

  // Has to stay below the hooks, which must run in the same order on every render.
  if (!agreement) {
    return (
      <div className="kvrVlqWechatLogin" data-step="scan">
        <div className="kvrVlqWechatLogin__scan">
          <Status icon={<LoginIcon name="lock" size={20} />} title="同意协议后开始扫码">
            请先同意下方协议，再使用微信扫码登录。
          </Status>
        </div>
      </div>
    )
  }
  const restart = () => {
    setDismissedWarning(warning)
    void login.start()
  }
  // isContinuing is asked first, because a failed refresh after the authorisation also sets phase
  // to 'failed'. The user is already let in then, so the button retries entering instead of asking
  // for another scan.
  const [hint, action] = isContinuing
    ? ['微信授权已完成', '重试进入']
    : isOver
      ? ['重新扫码后继续登录', '重新扫码']
      : flow?.status === 'phone'
        ? ['需要更换微信？', '重新扫码']
        : ['请在手机上确认授权', '刷新二维码']
  return (
    <div className="kvrVlqWechatLogin" data-step={isPhoneStep ? 'phone' : 'scan'} aria-busy={Boolean(busy)}>
      {isPhoneStep ? (
        <PhoneStep login={login} state={state} error={error} />
      ) : (
        <div className="kvrVlqWechatLogin__scan">
          <ScanStep login={login} state={state} isExpired={isExpired} error={error} />
        </div>
      )}
      <div className="kvrVlqWechatLogin__action">
        <span>{hint}</span>
        <button type="button" disabled={Boolean(busy)} onClick={isContinuing ? () => void login.enter() : restart}>
          <StatusIcon name="refresh" size={16} />
          {action}
        </button>
      </div>
    </div>
  )
}

interface StepProps {
  login: WechatLogin
  state: WechatLoginState
  error?: string
}

/**
 * The order of the cases matters. Work in progress comes first, so an expiry that passes during
 * the authorisation does not replace its message, and the frame is left for a code that can still
 * be scanned.
 */
function ScanStep({ login, state, isExpired, error }: StepProps & { isExpired: boolean }) {
  const { flow, phase, isContinuing } = state
  if (phase === 'preparing' || phase === 'authorizing') {
    const work = phase === 'preparing' ? '正在准备微信二维码…' : isContinuing ? '正在进入客户端…' : '正在确认微信授权…'
    return (
      <>
        <Status icon={<StatusIcon name="loading" />} title={work}>
          请稍候，将自动进入下一步。
        </Status>
        <Problem text={error} />
      </>
    )
  }
  if (isExpired || phase === 'failed') {
    return (
      <Status
        icon={<StatusIcon name={isExpired ? 'refresh' : 'info'} />}
        title={isExpired ? '二维码已过期' : '微信登录尚未完成'}
        error={error}
      >
        {isContinuing ? '授权已完成，请重试加载登录状态。' : '点击下方按钮重新扫码。'}
      </Status>
    )
  }
  // The key remounts the frame for each new state, so its cover and its slowness timer begin
  // again. Without a flow nothing is drawn.
  return (
    flow?.status === 'qr' && (
      <>
        <WechatFrame
          key={flow.state}
          title="微信登录二维码"
          src={flow.url}
          onLoad={() => login.warnOfSlowFrame(false)}
          onSlow={() => login.warnOfSlowFrame(true)}
        >
          <StatusIcon name="qr" />
          <strong>正在加载二维码…</strong>
          <span>加载后，使用微信扫一扫</span>
        </WechatFrame>
        <Problem text={error} />
      </>
    )
  )
}

/**
 * Phone and code live in the store and not in the inputs, so a failed request leaves them as
 * typed.
 */
function PhoneStep({ login, state, error }: StepProps) {
  const { phone, code, notice, cooldownUntil } = state
  const isBusy = Boolean(state.busy)
  // Seconds until another code may be sent. The button shows them and stays disabled until they
  // reach 0.
  const left = useSecondsUntil(cooldownUntil)
  const phoneField = useRef<HTMLInputElement>(null)
  const codeField = useRef<HTMLInputElement>(null)
  // What had the focus was disabled meanwhile. After a code was sent, it is typed next.
  const next = cooldownUntil ? codeField : phoneField
  // Runs when a request ends, since the fields are disabled, and cannot hold the focus, while one
  // is running.
  useEffect(() => {
    if (!isBusy) next.current?.focus()
  }, [isBusy, next])
  return (
    <form
      {...CHINESE_RULES}
      aria-label="微信登录验证手机号"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would load the page anew and
        // lose the login.
        event.preventDefault()
        void login.bindPhone()
      }}
    >
      <span className="kvrVlqWechatLogin__badge">
        <StatusIcon name="check" size={16} />
        微信已授权
      </span>
      <h2>验证手机号</h2>
      <p>验证后即可继续登录或注册。</p>
      <Field label="手机号码" icon="phone">
        <input
          ref={phoneField}
          type="tel"
          autoComplete="tel"
          required
          maxLength={11}
          pattern={PHONE}
          title="11 位手机号"
          placeholder="请输入手机号"
          disabled={isBusy}
          value={phone}
          {...numberField((phone) => login.edit({ phone }))}
        />
      </Field>
      <Field label="短信验证码" icon="code">
        <input
          ref={codeField}
          aria-label="短信验证码"
          inputMode="numeric"
          autoComplete="one-time-code"
          required
          maxLength={8}
          pattern="[0-9]{4,8}"
          title="4–8 位数字"
          placeholder="请输入验证码"
          disabled={isBusy}
          value={code}
          {...numberField((code) => login.edit({ code }))}
        />
        <button
          type="button"
          className="kvrVlqLogin__codeAction"
          disabled={isBusy || left > 0 || !new RegExp(`^${PHONE}$`).test(phone)}
          onClick={() => void login.sendCode()}
        >
          {left > 0 ? `${left}s 后重发` : '获取验证码'}
        </button>
      </Field>
      {notice && (
        <p role="status" className="kvrVlqWechatLogin__notice">
          <StatusIcon name="check" size={16} />
          {notice}
        </p>
      )}
      <Problem text={error} />
      <button type="submit" className="kvrVlqLogin__submit" disabled={isBusy}>
        {isBusy && <StatusIcon name="loading" size={16} />}
        {isBusy ? '处理中…' : '验证并继续'}
      </button>
    </form>
  )
}

interface StatusProps {
  icon: ReactNode
  title: string
  error?: string
  children: ReactNode
}

/**
 * The error stands outside the element with role status, so that it is announced as an alert of
 * its own.
 */
function Status({ icon, title, error, children }: StatusProps) {
  return (
    <div className="kvrVlqWechatLogin__status">
      {icon}
      <div role="status">
        <strong>{title}</strong>
        <p>{children}</p>
      </div>
      <Problem text={error} />
    </div>
  )
}

/**
 * An empty or absent text draws nothing, so callers pass their error on unchecked.
 */
function Problem({ text }: { text?: string }) {
  return (
    text && (
      <p role="alert" className="kvrVlqWechatLogin__error">
        <StatusIcon name="info" size={16} />
        {text}
      </p>
    )
  )
}
