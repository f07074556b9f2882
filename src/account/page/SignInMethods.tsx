/*
 * Lets a user sign in by phone code, by password or by WeChat, with one tab for each way. What is
 * typed lives in the form that the caller passes in: changes go up as partial updates through
 * onChange, and the form's requests go up as actions through onRequest. The phone and password
 * ways share one mounted form whose inner fields change, while the WeChat way replaces that form.
 * Which of the focus steps below runs depends on this difference.
 */
import { giveLetters } from '@kestrove-ai/kvr-client-ui-primitives'
import type { VelquarinAuthClient, VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { VELQUARIN_PUBLIC_SITE } from 'kvr-plugin-velquarin-provider/contracts'
import type { FormEvent, KeyboardEvent } from 'react'
import { useEffect, useRef } from 'react'
import { DesktopWechatLogin } from './later-views.tsx'
import { Field, LoginIcon, type LoginIconName } from './login-field.tsx'
import { numberField } from './plain-number.ts'
import { type AuthAction, useSecondsUntil } from './use-auth.ts'

/**
 * Derived from the initial value, so a new field is added in one place. The cast on mode there
 * keeps it from being typed as a plain string.
 */
export type SignInForm = typeof EMPTY_SIGN_IN

/** What the user has typed and chosen. Nothing of it outlives the page. */
export const EMPTY_SIGN_IN = {
  mode: 'password' as 'password' | 'phone' | 'wechat',
  account: '',
  password: '',
  phone: '',
  code: '',
  agreement: true,
  visiblePassword: false,
  recoveringPassword: false,
}

interface Props {
  auth: VelquarinAuthSnapshot
  authClient: VelquarinAuthClient
  busy: boolean
  form: SignInForm
  /**
   * Carries just the fields that change; the caller has to merge them into the form and pass the
   * result back, or the inputs don't move.
   */
  onChange(change: Partial<SignInForm>): void
  onRequest(action: AuthAction): void
}

const METHODS: { mode: SignInForm['mode']; icon: LoginIconName; label: string }[] = [
  { mode: 'phone', icon: 'phone', label: '验证码登录' },
  { mode: 'password', icon: 'lock', label: '密码登录' },
  { mode: 'wechat', icon: 'wechat', label: '微信扫码' },
]

const PANEL_ID = 'kvr-vlq-login-panel'
/**
 * Ties each tab to the panel: the panel is labelled by the tab of the current mode, and the arrow
 * keys find the tab to focus by this id.
 */
const tabId = (mode: SignInForm['mode']) => `kvr-vlq-login-tab-${mode}`

export function SignInMethods(props: Props) {
  const { auth, authClient, busy, form, onChange } = props
  // Choosing any tab also ends a password recovery, so its hint and button label don't linger when
  // the phone way is opened normally.
  const choose = (mode: SignInForm['mode']) => onChange({ mode, recoveringPassword: false })
  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    const at = METHODS.findIndex(({ mode }) => mode === form.mode)
    // The positions may run over either end. From the last tab, ArrowRight gives 3, and 3 % 3 is
    // 0, the first; from the first, ArrowLeft gives -1, which at() reads as the last, as it does
    // for End. Any other key gives undefined and keeps its usual effect.
    const target = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: -1 }[event.key]
    if (target === undefined || busy) return
    event.preventDefault()
    const { mode } = METHODS.at(target % METHODS.length)!
    choose(mode)
    // The focus has to move along with the choice, because the tab that was left gets tabIndex -1.
    // The new tab may still have -1 at this moment, which doesn't hinder focus from code.
    document.getElementById(tabId(mode))?.focus()
  }
  // Registration has no form of its own: it is the phone way, whose submit button reads as both
  // sign-in and sign-up. The wait of one frame lets the phone fields replace the others before the
  // first input is looked up.
  const register = () => {
    choose('phone')
    // The field may have been there before.
    requestAnimationFrame(() => document.querySelector<HTMLElement>(`#${PANEL_ID} input`)?.focus())
  }
  return (
    <>
      <h1 id="kvr-vlq-login-title">欢迎登录Velquarin</h1>
      <p className="kvrVlqLogin__lead">请选择您的登录方式，开启智能外贸新体验</p>
      {auth.notice && (
        <p role="status" className="kvrVlqLogin__notice">
          {auth.notice}
        </p>
      )}
      <div role="tablist" aria-label="登录方式" className="kvrVlqLogin__tabs" onKeyDown={moveByKey}>
        {METHODS.map(({ mode, icon, label }) => (
          <button
            key={mode}
            type="button"
            role="tab"
            id={tabId(mode)}
            aria-selected={mode === form.mode}
            aria-controls={PANEL_ID}
            tabIndex={mode === form.mode ? 0 : -1}
            disabled={busy}
            onClick={() => choose(mode)}
          >
            <LoginIcon name={icon} />
            {label}
          </button>
        ))}
      </div>
      <div role="tabpanel" id={PANEL_ID} aria-labelledby={tabId(form.mode)}>
        {form.mode === 'wechat' ? (
          <>
            <DesktopWechatLogin agreement={form.agreement} authClient={authClient} warning={auth.warning} />
            <Consent {...props} />
          </>
        ) : (
          <SignInFields {...props} />
        )}
      </div>
      <button type="button" className="kvrVlqLogin__register" disabled={busy} onClick={register}>
        还没有账号？使用手机号注册
      </button>
    </>
  )
}

/**
 * Drawn for the phone and password modes. The effect with no dependencies runs when this form
 * appears, such as on coming from the WeChat tab, and not on a move between phone and password.
 */
function SignInFields(props: Props) {
  const { auth, busy, form, onRequest } = props
  const { mode, account, password, phone, code, agreement, recoveringPassword } = form
  const fields = useRef<HTMLFormElement>(null)
  // The account of last time still stands there: a password must not be typed behind it.
  useEffect(() => {
    // Whoever goes through the ways by their keys goes on there.
    if (document.activeElement?.matches('[role=tab]:focus-visible')) return
    // An input matches placeholder-shown while it is empty. With the account already filled in,
    // this finds the password field; with every field filled, the first input is taken instead.
    const empty = fields.current?.querySelector<HTMLInputElement>('input:placeholder-shown')
    const next = empty ?? fields.current?.querySelector('input')
    if (next) giveLetters(next)
  }, [])
  // The submit button is the form's only one of its type and is disabled while busy or without
  // consent, so Enter in a field doesn't submit then either.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    const agreementAccepted = agreement
    // A password recovery ends here too: it runs in phone mode and signs in by code, with nothing
    // in the request to tell it apart.
    if (mode === 'phone') onRequest({ action: 'phone-login', phone, code, agreementAccepted })
    else onRequest({ action: 'password-login', account, password, agreementAccepted })
  }
  return (
    <form ref={fields} className="kvrVlqLogin__form" onSubmit={submit}>
      {mode === 'phone' ? <PhoneFields {...props} /> : <PasswordFields {...props} />}
      <Consent {...props} />
      {auth.warning && (
        <p role="alert" className="kvrVlqLogin__warning">
          {auth.warning}
        </p>
      )}
      <button type="submit" className="kvrVlqLogin__submit" disabled={busy || !agreement}>
        {busy ? '登录中…' : recoveringPassword ? '验证码登录' : mode === 'phone' ? '登录 / 注册' : '立即登录'}
        <LoginIcon name="arrowRight" size={18} />
      </button>
    </form>
  )
}

/**
 * The button for a forgotten password makes all its changes in one update: it drops the typed
 * password, hides it again, and opens the phone way with the recovery hint.
 */
function PasswordFields({ busy, form, onChange }: Props) {
  const { account, password, visiblePassword } = form
  return (
    <>
      <Field label="账号" icon="user">
        <input
          autoComplete="username"
          placeholder="请输入账号"
          value={account}
          onChange={({ target }) => onChange({ account: target.value })}
        />
      </Field>
      <Field label="登录密码" icon="lock">
        <input
          aria-label="登录密码"
          type={visiblePassword ? 'text' : 'password'}
          autoComplete="current-password"
          placeholder="请输入密码"
          value={password}
          onChange={({ target }) => onChange({ password: target.value })}
        />
        <button
          type="button"
          className="kvrVlqLogin__fieldAction"
          aria-label={visiblePassword ? '隐藏密码' : '显示密码'}
          onClick={() => onChange({ visiblePassword: !visiblePassword })}
        >
          <LoginIcon name={visiblePassword ? 'eyeOff' : 'eye'} />
        </button>
      </Field>
      <button
        type="button"
        className="kvrVlqLogin__forgot"
        disabled={busy}
        onClick={() => onChange({ password: '', visiblePassword: false, mode: 'phone', recoveringPassword: true })}
      >
        忘记密码？
      </button>
    </>
  )
}

const HINT_ID = 'kvr-vlq-password-recovery-hint'

function PhoneFields({ auth, busy, form, onChange, onRequest }: Props) {
  const { phone, code, agreement, recoveringPassword } = form
  // Seconds left until another code may be asked for. While above 0 they disable the button and
  // replace its label, so 42 shows as 42s.
  const left = useSecondsUntil(auth.cooldownUntil)
  const phoneField = useRef<HTMLInputElement>(null)
  const codeField = useRef<HTMLInputElement>(null)
  // The surrounding form stays mounted on the way from the password fields, so its own focus
  // effect doesn't run again; this one takes the user to the phone number.
  useEffect(() => {
    if (recoveringPassword) phoneField.current?.focus()
  }, [recoveringPassword])
  // The focus leaves the button before the request, since busy or a running cooldown disables the
  // button and a disabled one can't keep it.
  const requestCode = () => {
    codeField.current?.focus()
    // An old code that still stands there gives way to the new one.
    codeField.current?.select()
    onRequest({ action: 'request-phone-code', phone, agreementAccepted: agreement })
  }
  return (
    <>
      {recoveringPassword && (
        <p role="status" id={HINT_ID} className="kvrVlqLogin__recoveryHint">
          请使用账号绑定的手机号验证码登录，登录后前往「设置 → 个人资料 → 账号安全」修改密码。
        </p>
      )}
      <Field label="手机号码" icon="phone">
        <input
          ref={phoneField}
          type="tel"
          autoComplete="tel"
          maxLength={11}
          placeholder="请输入手机号"
          aria-describedby={recoveringPassword ? HINT_ID : undefined}
          value={phone}
          {...numberField((phone) => onChange({ phone }))}
        />
      </Field>
      <Field label="验证码" icon="code">
        <input
          ref={codeField}
          aria-label="验证码"
          inputMode="numeric"
          autoComplete="one-time-code"
          maxLength={6}
          placeholder="请输入 6 位验证码"
          value={code}
          {...numberField((code) => onChange({ code }))}
        />
        <button type="button" className="kvrVlqLogin__codeAction" disabled={busy || left > 0} onClick={requestCode}>
          {left > 0 ? `${left}s` : '获取验证码'}
        </button>
      </Field>
    </>
  )
}

/**
 * Shared by the form and the WeChat panel. The tick is part of the form state, so it survives a
 * change of tab.
 */
function Consent({ form, onChange }: Pick<Props, 'form' | 'onChange'>) {
  return (
    <label className="kvrVlqLogin__consent">
      <input
        type="checkbox"
        checked={form.agreement}
        onChange={({ target }) => onChange({ agreement: target.checked })}
      />
      <span>
        我已阅读并同意Velquarin{' '}
        <a href={`${VELQUARIN_PUBLIC_SITE}/user-service-agreement`} target="_blank" rel="noreferrer">
          服务协议
        </a>
        {' 和 '}
        <a href={`${VELQUARIN_PUBLIC_SITE}/privacy-policy`} target="_blank" rel="noreferrer">
          隐私协议
        </a>
      </span>
    </label>
  )
}
