/*
 * Lets a user choose the organisation to enter, or create a new one first. The list and the
 * creation form take turns in one component, which holds the search, the choice, the draft and the
 * notice, so these outlast the switch. A successful creation returns to the list with the new
 * organisation chosen, but entering it still takes a separate confirmation. Sign-in requests are
 * left to the callbacks, and their busy flag disables the buttons of both views.
 */
import type { Tenant, VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import type { FormEvent } from 'react'
import { useEffect, useRef, useState } from 'react'
import { CHINESE_RULES } from './field-rules.ts'
import { Field, LoginIcon } from './login-field.tsx'

interface Props {
  tenants: readonly Tenant[]
  busy: boolean
  warning?: string
  onSelect(tenantId: string): void
  onCancel(): void
  /** Answers how the sign-in stands then; nothing when that was not even tried. */
  onCreate(name: string, website: string, sourceTenantId: string): Promise<VelquarinAuthSnapshot | undefined>
}

/** A user may belong to so many organisations before they can't create another one. */
const MAX_TENANTS = 5

/** Which organisation a user enters with this sign-in: one of theirs, or a new one. */
export function TenantSelection({ tenants, busy, warning, onSelect, onCancel, onCreate }: Props) {
  const [query, setQuery] = useState('')
  // Taken from the first render alone: a later change of tenants doesn't move the choice. With no
  // tenants it is empty, which disables the confirm button.
  const [selected, setSelected] = useState(tenants[0]?.id ?? '')
  const [creating, setCreating] = useState(false)
  const [draft, setDraft] = useState(EMPTY_DRAFT)
  const [notice, setNotice] = useState('')
  const search = useRef<HTMLInputElement>(null)
  // Runs at the start and on each return from the form, when the search input has been created
  // anew.
  useEffect(() => {
    if (!creating) search.current?.focus()
  }, [creating])

  // A message belongs to the view it arose in, so it is cleared on both ways. The draft is not,
  // and reopening the form shows it again.
  const showForm = (shown: boolean) => {
    setCreating(shown)
    setNotice('')
  }
  const create = async (companyName: string) => {
    setNotice('')
    try {
      // The organisation chosen in the list goes along as the source, which is why creation isn't
      // offered for an empty list.
      const next = await onCreate(companyName, draft.website.trim(), selected)
      // Success needs both the right status and the id of the new organisation. An undefined
      // answer fails the first test and gets the general message, since it has no warning. The
      // form stays open with its draft.
      if (next?.status !== 'tenant-selection' || !next.createdTenantId) {
        setNotice(next?.warning || '创建结果暂不可用，请先确认是否已创建，勿重复提交。')
        return
      }
      // The id may be chosen before tenants contains it. The search is emptied as well, because an
      // old query could hide the new entry.
      setSelected(next.createdTenantId)
      setQuery('')
      setDraft(EMPTY_DRAFT)
      setCreating(false)
      setNotice('组织已创建，请确认进入。')
    } catch {
      // An interrupted request may still have created the organisation, so the message asks the
      // user to check before trying again.
      setNotice('请求中断，请先确认是否已创建，勿重复提交。')
    }
  }

  if (creating) {
    return (
      <TenantForm
        busy={busy}
        warning={warning}
        draft={draft}
        notice={notice}
        onChange={(change) => setDraft((before) => ({ ...before, ...change }))}
        onRefuse={setNotice}
        onCreate={create}
        onBack={() => showForm(false)}
      />
    )
  }
  // Both the list and the Enter key work from this result. An empty query is part of every name,
  // so all are shown; upper and lower case count as different.
  const found = tenants.filter(({ name }) => name.includes(query.trim()))
  // Enter acts in two steps. With t2 chosen and a search for Org 4, the first press chooses t4 and
  // the second enters it. With no match, nothing happens.
  const enterFound = (event: FormEvent) => {
    event.preventDefault()
    // Who has pressed Enter twice to sign in has not chosen anything yet.
    if (busy || !query.trim()) return
    // The search may hide the organisation that is chosen, and then Enter doesn't mean that one.
    if (found.some(({ id }) => id === selected)) onSelect(selected)
    else if (found[0]) setSelected(found[0].id)
  }
  return (
    <div className="kvrVlqTenant">
      <button type="button" className="kvrVlqTenant__back" disabled={busy} onClick={onCancel}>
        ← 返回登录
      </button>
      <h1 id="kvr-vlq-login-title">选择企业</h1>
      <p className="kvrVlqLogin__lead">请选择本次登录使用的企业。</p>
      <form className="kvrVlqLogin__inputWrap" onSubmit={enterFound}>
        <LoginIcon name="search" />
        <input
          ref={search}
          type="search"
          aria-label="搜索企业"
          placeholder="搜索已加入的企业"
          value={query}
          onChange={({ target }) => setQuery(target.value)}
        />
      </form>
      <div className="kvrVlqTenant__list">
        {found.map(({ id, name, roleName }) => (
          <button key={id} type="button" aria-pressed={id === selected} disabled={busy} onClick={() => setSelected(id)}>
            <LoginIcon name="building" size={20} />
            <span>
              <strong>{name}</strong>
              <small>{roleName}</small>
            </span>
            <i aria-hidden>{id === selected && '✓'}</i>
          </button>
        ))}
        {!found.length && <p>暂无匹配的企业</p>}
      </div>
      {warning && (
        <p role="alert" className="kvrVlqLogin__warning">
          {warning}
        </p>
      )}
      {notice && <p role="status">{notice}</p>}
      {tenants.length > 0 && tenants.length <= MAX_TENANTS && (
        <button
          type="button"
          className="kvrVlqLogin__register"
          disabled={busy || !selected}
          onClick={() => showForm(true)}
        >
          新建组织
        </button>
      )}
      <footer>
        <button type="button" disabled={busy} onClick={onCancel}>
          取消
        </button>
        <button
          type="button"
          className="kvrVlqLogin__submit"
          disabled={busy || !selected}
          onClick={() => onSelect(selected)}
        >
          {busy ? '进入中…' : '确认进入'}
        </button>
      </footer>
    </div>
  )
}

type Draft = typeof EMPTY_DRAFT
const EMPTY_DRAFT = { companyName: '', website: '' }

/**
 * The form keeps neither draft nor notice itself; it reports edits and refusals to the parent,
 * which passes them back.
 */
interface FormProps extends Pick<Props, 'busy' | 'warning'> {
  draft: Draft
  notice: string
  onChange(change: Partial<Draft>): void
  onRefuse(reason: string): void
  onCreate(companyName: string): Promise<void>
  onBack(): void
}

function TenantForm({ busy, warning, draft, notice, onChange, onRefuse, onCreate, onBack }: FormProps) {
  const nameField = useRef<HTMLInputElement>(null)
  // A ref changes at once, without waiting for a render, so a second submit is stopped even before
  // busy arrives.
  const isCreating = useRef(false)
  // The braces can be left out because focus() returns undefined, which React takes as no cleanup.
  useEffect(() => nameField.current?.focus(), [])

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (isCreating.current || busy) return
    const companyName = draft.companyName.trim()
    // Here \w covers ASCII letters, digits and the underscore, the range adds Chinese characters,
    // and the last hyphen stands for itself. So 茶_Shop-1 passes, while Tea Shop fails on its
    // space. A name of spaces alone is trimmed to nothing and fails on the plus.
    if (!/^[\w\u4e00-\u9fa5-]+$/.test(companyName)) {
      onRefuse('公司名称仅支持中文、英文、数字、短横线和下划线')
      nameField.current?.focus()
      return
    }
    isCreating.current = true
    // The parent's create catches its own failures, so this promise doesn't reject and the next
    // line runs. If it did reject, the form would refuse every later submit.
    await onCreate(companyName)
    isCreating.current = false
  }
  // What this form has to say goes before the general warning of the sign-in, and one alert is
  // shown at a time.
  const problem = notice || warning
  return (
    <div className="kvrVlqTenant">
      <h1 id="kvr-vlq-login-title">新建组织</h1>
      <p className="kvrVlqLogin__lead">填写公司名称和官方网址，创建新的组织。</p>
      <form {...CHINESE_RULES} className="kvrVlqLogin__form" aria-label="新建组织" aria-busy={busy} onSubmit={submit}>
        <Field label="公司名称" icon="building">
          <input
            ref={nameField}
            required
            disabled={busy}
            value={draft.companyName}
            onChange={({ target }) => onChange({ companyName: target.value })}
          />
        </Field>
        <Field label="官方网址（选填）" icon="building">
          <input disabled={busy} value={draft.website} onChange={({ target }) => onChange({ website: target.value })} />
        </Field>
        {problem && (
          <p role="alert" className="kvrVlqLogin__warning">
            {problem}
          </p>
        )}
        <footer>
          <button type="button" disabled={busy} onClick={onBack}>
            返回列表
          </button>
          <button type="submit" className="kvrVlqLogin__submit" disabled={busy}>
            {busy ? '正在创建…' : '创建'}
          </button>
        </footer>
      </form>
    </div>
  )
}
