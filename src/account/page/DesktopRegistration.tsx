/*
 * Leads a new user through setting up an account and joining or founding a company. The step in
 * the auth snapshot decides which screen is shown; only within the organisation step does the
 * component itself choose between the overview and the two forms. The screens hand an action to
 * `onRequest` and get nothing back: the outcome arrives as new properties, with `busy` while it is
 * awaited and `warning` when there is something to say. What is typed into the two company forms
 * lives in the parent and outlasts a change of screen, while the account fields belong to their
 * own screen.
 */
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import type { FormEvent, ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import { CHINESE_RULES } from './field-rules.ts'
import type { AuthAction } from './use-auth.ts'

/**
 * What each screen is given. `onRequest` returns nothing, so a screen can't wait for the answer
 * and must take it from the next properties.
 */
interface Step {
  busy: boolean
  warning?: string
  onRequest(action: AuthAction): void
}

interface Props extends Step {
  auth: VelquarinAuthSnapshot
}

/**
 * The first step is there to show what has been done. It is never marked as current, since the
 * number is proved before this view appears.
 */
const STEPS = ['验证手机号', '设置账号', '加入企业']

/** What a user who has just proved their number still needs: an account, and an organisation. */
export function DesktopRegistration({ auth, busy, onRequest }: Props) {
  const { step, application, warning } = auth
  // Counts only while the step is neither `account-setup` nor `submitted`; those two come first in
  // the choice of what to draw.
  const [screen, setScreen] = useState<'choice' | 'join' | 'company'>('choice')
  // Kept here and not in the forms, which are unmounted when the user goes back to the choice. An
  // invite code typed for one is still there after a look at the other.
  const [draft, setDraft] = useState(EMPTY_APPLICATION)
  const given = {
    busy,
    warning,
    onRequest,
    draft,
    // A form passes only the field that changed: `{ remark: 'Sales' }` leaves the invite code,
    // company name and website as they were.
    onChange: (change: Partial<Draft>) => setDraft({ ...draft, ...change }),
  }
  // The back button has two meanings. Inside one of the two forms it only returns to the choice
  // and sends nothing; everywhere else it cancels the onboarding with the service.
  const canChooseAgain = step === 'organization' && screen !== 'choice'
  const current = step === 'account-setup' ? '设置账号' : '加入企业'
  return (
    <div className="kvrVlqRegistration">
      <button
        type="button"
        className="kvrVlqRegistration__back"
        disabled={busy}
        onClick={() => (canChooseAgain ? setScreen('choice') : onRequest({ action: 'cancel-onboarding' }))}
      >
        ← {canChooseAgain ? '返回选择方式' : '返回登录'}
      </button>
      <ol aria-label="注册进度" className="kvrVlqRegistration__progress">
        {STEPS.map((name) => (
          <li key={name} aria-current={name === current ? 'step' : undefined}>
            {name}
          </li>
        ))}
      </ol>
      {step === 'account-setup' ? (
        <AccountSetup {...given} />
      ) : step === 'submitted' ? (
        <Submitted {...given} application={application} />
      ) : screen === 'join' ? (
        <JoinForm {...given} />
      ) : screen === 'company' ? (
        <CompanyForm {...given} isPending={application === 'company'} />
      ) : (
        <Choice {...given} onChoose={setScreen} />
      )}
    </div>
  )
}

/**
 * The passwords are held in this screen alone, so they are gone from the state as soon as another
 * step replaces it. A failed request leaves the screen mounted and the fields filled.
 */
function AccountSetup({ busy, warning, onRequest }: Step) {
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')
  const [confirmation, setConfirmation] = useState('')
  const [nickname, setNickname] = useState('')
  const [email, setEmail] = useState('')
  // The form's own complaint, shown ahead of the service's warning. It stays until the next
  // submit, even when the passwords have been made to agree in the meantime.
  const [error, setError] = useState('')
  // Runs only after the browser has found each field valid, so just the comparison of the two
  // passwords is left to do. An email left empty is sent as an empty string.
  const submit = () => {
    const isConfirmed = password === confirmation
    setError(isConfirmed ? '' : '两次输入的密码不一致')
    if (isConfirmed) onRequest({ action: 'complete-registration', username, password, nickname, email })
  }
  return (
    <>
      <Heading title="设置您的账号">手机号验证成功，请设置账号和密码，方便下次登录。</Heading>
      <Form label="账号设置" busy={busy} onSubmit={submit}>
        <Field label="登录账号">
          <input
            required
            pattern="[A-Za-z0-9]{6,20}"
            title="6–20 位英文或数字"
            placeholder="6–20 位英文或数字"
            autoComplete="username"
            value={username}
            onChange={({ target }) => setUsername(target.value)}
          />
        </Field>
        <PasswordField label="登录密码" value={password} onChange={setPassword} />
        <PasswordField label="确认密码" value={confirmation} onChange={setConfirmation} />
        <Field label="昵称">
          <input
            required
            maxLength={100}
            placeholder="您希望如何被称呼"
            autoComplete="nickname"
            value={nickname}
            onChange={({ target }) => setNickname(target.value)}
          />
        </Field>
        <Field label="邮箱（选填）">
          <input
            type="email"
            maxLength={254}
            placeholder="name@example.com"
            autoComplete="email"
            value={email}
            onChange={({ target }) => setEmail(target.value)}
          />
        </Field>
        <Warning text={error || warning} />
        <Submit>{busy ? '正在设置账号…' : '提交并继续'}</Submit>
      </Form>
    </>
  )
}

/**
 * There is no form here whose fieldset could disable the button, so it looks at `busy` itself. Any
 * application other than `join`, and also none, gets the text for a company.
 */
function Submitted({ busy, warning, onRequest, application }: Step & Pick<VelquarinAuthSnapshot, 'application'>) {
  return (
    <>
      <div className="kvrVlqRegistration__mark" aria-hidden>
        ✓
      </div>
      <Heading title="申请已提交">
        {application === 'join'
          ? '请等待企业管理员审核。审核通过后，即可进入客户端。'
          : '企业入驻申请已提交，审核结果请留意通知。'}
      </Heading>
      <Warning text={warning} />
      <button
        type="button"
        className="kvrVlqLogin__submit"
        disabled={busy}
        onClick={() => onRequest({ action: 'refresh-onboarding' })}
      >
        {busy ? '正在检查…' : '检查审核结果'}
      </button>
    </>
  )
}

/**
 * Choosing a card changes only the screen. The button at the bottom does send a request, for users
 * who applied earlier and want to know the result.
 */
function Choice({ busy, warning, onRequest, onChoose }: Step & { onChoose(screen: 'join' | 'company'): void }) {
  return (
    <>
      <Heading title="选择入驻方式">您的账号尚未加入企业，请选择适合您的方式。</Heading>
      {CHOICES.map(({ screen, title, text }) => (
        <button
          key={screen}
          type="button"
          className="kvrVlqRegistration__choice"
          disabled={busy}
          onClick={() => onChoose(screen)}
        >
          <span>
            <strong>{title}</strong>
            <small>{text}</small>
          </span>
          <i aria-hidden>→</i>
        </button>
      ))}
      <Warning text={warning} />
      <button
        type="button"
        className="kvrVlqLogin__register"
        disabled={busy}
        onClick={() => onRequest({ action: 'refresh-onboarding' })}
      >
        {busy ? '正在检查…' : '已提交过申请？检查审核结果'}
      </button>
    </>
  )
}

/**
 * `as const` keeps `screen` as the literals `join` and `company`; as plain strings they would not
 * fit `onChoose`.
 */
const CHOICES = [
  { screen: 'join', title: '加入已有企业', text: '输入管理员或同事分享的邀请码' },
  { screen: 'company', title: '创建新企业', text: '填写公司信息，立即免费使用' },
] as const

/**
 * Derived from the empty draft, so a field added there is part of the type and starts out empty.
 */
type Draft = typeof EMPTY_APPLICATION
const EMPTY_APPLICATION = { inviteCode: '', remark: '', companyName: '', website: '' }

interface ApplicationForm extends Step {
  draft: Draft
  onChange(change: Partial<Draft>): void
}

/**
 * The browser insists on an invite code, but the remark may be empty and is then sent as an empty
 * string. Both go out as typed, without trimming.
 */
function JoinForm({ busy, warning, onRequest, draft, onChange }: ApplicationForm) {
  const { inviteCode, remark } = draft
  return (
    <>
      <Heading title="加入已有企业">请输入企业管理员或同事分享的邀请码。</Heading>
      <Form
        label="加入企业申请"
        busy={busy}
        onSubmit={() => onRequest({ action: 'apply-join-tenant', inviteCode, remark })}
      >
        <Field label="邀请码">
          <input
            required
            maxLength={128}
            autoComplete="off"
            placeholder="请输入邀请码"
            value={inviteCode}
            onChange={({ target }) => onChange({ inviteCode: target.value })}
          />
        </Field>
        <Field label="申请备注（选填）">
          <textarea
            rows={3}
            maxLength={1000}
            placeholder="您的部门、职位等信息"
            value={remark}
            onChange={({ target }) => onChange({ remark: target.value })}
          />
        </Field>
        <Warning text={warning} />
        <Submit>{busy ? '正在提交…' : '申请加入'}</Submit>
      </Form>
    </>
  )
}

/** While an application is pending, only its result is asked for: a second one might create a second company. */
function CompanyForm({
  busy,
  warning,
  onRequest,
  draft,
  onChange,
  isPending,
}: ApplicationForm & { isPending: boolean }) {
  // With a pending application both fields are disabled, and so exempt from the browser's checks.
  // The form can then be submitted with an empty name, which happens when the user comes back to a
  // fresh draft.
  const { companyName, website } = draft
  const submit = () =>
    onRequest({ action: 'apply-company', companyName, ...(website && { officialSiteAddress: website }) })
  return (
    <>
      <Heading title="创建新企业">填写公司信息即可开始使用</Heading>
      <Form label="创建企业" busy={busy} onSubmit={submit}>
        <Field label="公司全称">
          <input
            required
            disabled={isPending}
            maxLength={200}
            autoComplete="organization"
            placeholder="请输入公司全称"
            value={companyName}
            onChange={({ target }) => onChange({ companyName: target.value })}
          />
        </Field>
        <Field label="公司官网（选填）">
          <input
            type="url"
            disabled={isPending}
            maxLength={500}
            autoComplete="url"
            placeholder="https://www.example.com"
            value={website}
            // Spaces around it would make it none.
            onChange={({ target }) => onChange({ website: target.value.trim() })}
          />
        </Field>
        <Warning text={warning} />
        <Submit>{busy ? '正在处理…' : isPending ? '检查并进入组织' : '创建企业'}</Submit>
      </Form>
    </>
  )
}

/** Takes the focus with every new title, so that a change of the screen is noticed without seeing it. */
export function Heading({ title, children }: { title: string; children: ReactNode }) {
  // The id on the heading is what the gate's dialog is labelled by, so it must stay the same in
  // both places. The negative `tabIndex` lets a script focus the heading without making it a stop
  // for Tab.
  const heading = useRef<HTMLHeadingElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new title is what it is about.
  useEffect(() => heading.current?.focus(), [title])
  return (
    <header>
      <h1 ref={heading} id="kvr-vlq-login-title" tabIndex={-1}>
        {title}
      </h1>
      <p className="kvrVlqLogin__lead">{children}</p>
    </header>
  )
}

/**
 * Disabling the fieldset turns off each control inside at once, the submit button included, so
 * neither a click nor Enter sends the form again while a request runs.
 */
function Form(props: { label: string; busy: boolean; onSubmit(): void; children: ReactNode }) {
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    props.onSubmit()
  }
  return (
    <form
      {...CHINESE_RULES}
      className="kvrVlqLogin__form"
      aria-label={props.label}
      aria-busy={props.busy}
      onSubmit={submit}
    >
      <fieldset disabled={props.busy}>{props.children}</fieldset>
    </form>
  )
}

/**
 * The label wraps its control, which ties the two together without an id. Anything else put
 * inside, such as a button, would become part of the control's name.
 */
export function Field({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children.
    <label className="kvrVlqLogin__field">
      <span className="kvrVlqLogin__label">{label}</span>
      <span className="kvrVlqLogin__inputWrap">{children}</span>
    </label>
  )
}

interface PasswordFieldProps {
  label: string
  value: string
  onChange(value: string): void
}

/**
 * Each field remembers for itself whether it is shown, so revealing the confirmation leaves the
 * password hidden. The input repeats its label as `aria-label` to keep the button's text out of
 * its name.
 */
function PasswordField({ label, value, onChange }: PasswordFieldProps) {
  const [isVisible, setVisible] = useState(false)
  // Used both as the button's text and at the start of its accessible name, which tells the two
  // password fields' buttons apart: 显示确认密码 becomes 隐藏确认密码.
  const action = isVisible ? '隐藏' : '显示'
  return (
    <Field label={label}>
      <input
        aria-label={label}
        type={isVisible ? 'text' : 'password'}
        required
        minLength={6}
        maxLength={20}
        autoComplete="new-password"
        placeholder="请输入 6–20 位密码"
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
      <button
        type="button"
        className="kvrVlqLogin__fieldAction"
        aria-label={`${action}${label}`}
        aria-pressed={isVisible}
        onClick={() => setVisible(!isVisible)}
      >
        {action}
      </button>
    </Field>
  )
}

/**
 * With an empty or absent text there is no element at all, so a new warning comes in as a new
 * alert, which is what screen readers announce.
 */
function Warning({ text }: { text?: string }) {
  return (
    text && (
      <p role="alert" className="kvrVlqLogin__warning">
        {text}
      </p>
    )
  )
}

/**
 * Takes no `busy` of its own, because it stands inside the fieldset of the form.
 */
function Submit({ children }: { children: ReactNode }) {
  return (
    <button type="submit" className="kvrVlqLogin__submit">
      {children}
    </button>
  )
}
