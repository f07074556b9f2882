import type { PageContext } from '@kestrove-ai/kvr-client'
import { StateDot } from '@kestrove-ai/kvr-client-ui-primitives'
import type { VelquarinAuthClient, VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { VELQUARIN_LOGIN_BANNER_ROUTE, VELQUARIN_LOGIN_LOGO_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import type { HTMLAttributes } from 'react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { accountStyles } from './account-styles.ts'
import { hideFromReaders } from './covered-page.ts'
import { DesktopAccountSettings, DesktopRegistration, TenantSelection } from './later-views.tsx'
import { keepInside } from './modal-stack.ts'
import { EMPTY_SIGN_IN, SignInMethods } from './SignInMethods.tsx'
import { type AuthAction, requiresAuthenticationGate, useAuth } from './use-auth.ts'

/** Covers the page until somebody has signed in, and adds their account to the settings. Without a service, neither. */
export function applyDesktopAuthGate(ctx: PageContext): void {
  ctx.inject(['velquarinAuth'], (scope) => {
    const { slots, velquarinAuth: authClient } = scope
    const inject = () => ({ authClient })
    scope.effect(() => {
      const style = Object.assign(document.createElement('style'), { textContent: accountStyles })
      Object.assign(style.dataset, { plugin: 'kvr-plugin-desktop', pluginCss: 'kvr-plugin-desktop-auth-gate' })
      document.head.append(style)
      const removeGate = slots.inject('shell.overlay', () =>
        slots.register({ name: 'shell.overlay', id: 'desktop-auth-gate', order: -1000, inject }, DesktopAuthGate),
      )
      const removePage = slots.inject('settings.section', () =>
        slots.register(
          { name: 'settings.section', id: 'velquarin-account', order: -5, label: '个人资料', inject },
          DesktopAccountSettings,
        ),
      )
      return () => {
        removeGate()
        removePage()
        style.remove()
      }
    }, 'kvr-plugin-desktop: global authentication gate')
  })
}

/** Shows what the sign-in needs next, over everything else, and nothing once it needs nothing. */
export function DesktopAuthGate({ authClient }: { authClient: VelquarinAuthClient }) {
  const { auth: current, request } = useAuth(authClient)
  const [form, setForm] = useState(EMPTY_SIGN_IN)
  const [busy, setBusy] = useState(false)
  /** Its warning is past: the user tries again, or turns to another way to sign in. */
  const [past, setPast] = useState<VelquarinAuthSnapshot>()
  const auth = current === past ? { ...current, warning: undefined } : current
  const [notice, setNotice] = useState('')
  const isRunning = useRef(false)
  const isRequired = requiresAuthenticationGate(auth)

  // Before the effects in which a view takes the focus.
  useLayoutEffect(() => (isRequired ? takeKeyboard() : undefined), [isRequired])
  useLayoutEffect(() => (isRequired ? hideFromReaders() : undefined), [isRequired])
  useEffect(() => {
    if (!notice) return undefined
    const timer = setTimeout(() => setNotice(''), 5000)
    return () => clearTimeout(timer)
  }, [notice])

  const run = async (action: AuthAction): Promise<VelquarinAuthSnapshot | undefined> => {
    if (isRunning.current) return undefined
    isRunning.current = true
    setBusy(true)
    setPast(current)
    try {
      const next = await request(action)
      // Whoever is refused in the same words gets the same snapshot.
      setPast(undefined)
      if (next.status === 'authenticated' || next.status === 'onboarding') {
        setForm((before) => ({ ...before, password: '', code: '', recoveringPassword: false }))
      }
      if (next.status === 'authenticated' && action.action === 'apply-company') setNotice('企业创建成功，已进入组织')
      return next
    } finally {
      isRunning.current = false
      setBusy(false)
    }
  }
  // The service has written down that no answer came, and what it did answer is in the next snapshot.
  const send = (action: AuthAction) => void run(action).catch(() => undefined)

  if (!isRequired) {
    return (
      notice &&
      createPortal(
        <div role="status" lang="zh-CN" className="kvrVlqRegistration__notice">
          {notice}
        </div>,
        document.body,
      )
    )
  }
  if (auth.status === 'error' && auth.reconnecting) {
    return (
      <Cover key="reconnecting" className="kvrVlqLogin--message" aria-label="正在恢复连接">
        <p role="status">暂时无法读取登录状态，正在尝试重新连接。</p>
        <button
          type="button"
          className="kvrVlqLogin__submit"
          onClick={() => void authClient.refresh().catch(() => undefined)}
        >
          重试连接
        </button>
      </Cover>
    )
  }
  if (auth.status === 'loading') {
    return (
      <Cover key="loading" className="kvrVlqLogin--message" aria-label="正在加载" aria-busy>
        <StateDot state="ongoing" size={28} />
      </Cover>
    )
  }
  return (
    <Cover key="panel" aria-labelledby="kvr-vlq-login-title">
      <div className="kvrVlqLogin__brand">
        <img className="kvrVlqLogin__banner" src={VELQUARIN_LOGIN_BANNER_ROUTE} alt="" />
        <img className="kvrVlqLogin__logo" src={VELQUARIN_LOGIN_LOGO_ROUTE} alt="Velquarin" />
      </div>
      <div className="kvrVlqLogin__panel">
        <div className="kvrVlqLogin__content">
          <img className="kvrVlqLogin__smallLogo" src={VELQUARIN_LOGIN_LOGO_ROUTE} alt="Velquarin" />
          {auth.status === 'tenant-selection' ? (
            <TenantSelection
              tenants={auth.tenants ?? []}
              busy={busy}
              warning={auth.warning}
              onSelect={(tenantId) => send({ action: 'select-tenant', tenantId })}
              onCancel={() => send({ action: 'cancel-tenant-selection' })}
              onCreate={(companyName, officialWebsite, sourceTenantId) =>
                run({ action: 'create-tenant', companyName, officialWebsite, sourceTenantId })
              }
            />
          ) : auth.status === 'onboarding' ? (
            <DesktopRegistration auth={auth} busy={busy} onRequest={send} />
          ) : (
            <SignInMethods
              auth={auth}
              authClient={authClient}
              busy={busy}
              form={form}
              onChange={(change) => {
                if (change.mode && change.mode !== form.mode) setPast(current)
                setForm((before) => ({ ...before, ...change }))
              }}
              onRequest={send}
            />
          )}
        </div>
      </div>
    </Cover>
  )
}

/** What can't keep the focus. Letters typed early wait for a field no longer than a word in them is being composed. */
const LEFT_BEHIND = ':disabled, [data-early-letters]:not([data-composing])'

/** Lies over the whole window, at the end of the page. The keyboard begins there, and comes back to where it was. */
function Cover({ className = '', ...properties }: HTMLAttributes<HTMLDivElement>) {
  const cover = useRef<HTMLDivElement>(null)
  const last = useRef<HTMLElement>(null)
  // What has the focus is disabled while a request runs, or gone after it, and would lose it to the page behind.
  useEffect(() => {
    const keepFocus = () => {
      const focused = document.activeElement
      if (focused !== document.body && focused !== cover.current && !focused?.matches(LEFT_BEHIND)) return
      const canReturn = last.current?.isConnected && !last.current.matches(':disabled')
      const target = canReturn ? last.current : cover.current
      target?.focus()
    }
    keepFocus()
    const changes = new MutationObserver(keepFocus)
    changes.observe(cover.current!, { subtree: true, childList: true, attributeFilter: ['disabled'] })
    return () => changes.disconnect()
  }, [])
  return createPortal(
    <div
      ref={cover}
      role="dialog"
      // Whatever the page's language is: screen readers and fonts need to know.
      lang="zh-CN"
      aria-modal
      tabIndex={-1}
      className={`kvrVlqLogin ${className}`.trim()}
      onKeyDown={(event) => {
        // From a heading, Tab leads to what follows it.
        const isHeading = (event.target as Element).matches('h1')
        if (event.key === 'Tab' && !isHeading) keepInside(event, event.currentTarget)
      }}
      onFocus={({ target, currentTarget }) => {
        if (target !== currentTarget) last.current = target
      }}
      {...properties}
    />,
    document.body,
  )
}

/**
 * The page behind goes on, and may ask for the keyboard at any time: nobody should type a password into its composer.
 * What asked last gets it in the end.
 */
function takeKeyboard(): () => void {
  let behind = document.activeElement as HTMLElement | null
  const keep = ({ target, relatedTarget }: FocusEvent) => {
    const cover = document.querySelector<HTMLElement>('.kvrVlqLogin')
    if (!cover || cover.contains(target as Element)) return
    behind = target as HTMLElement
    const before = relatedTarget as HTMLElement | null
    if (before && cover.contains(before)) before.focus()
    else cover.focus()
  }
  document.addEventListener('focusin', keep)
  dismissLoginTransientSurfaces(document)
  return () => {
    document.removeEventListener('focusin', keep)
    // Whoever began to type before there was a page has asked for its composer.
    const next = behind?.isConnected ? behind : document.querySelector<HTMLElement>('[data-composer-card] textarea')
    next?.focus()
  }
}

/** Closes what is open on the page, so that none of it lies above the sign-in or waits behind it. */
export function dismissLoginTransientSurfaces(document: Document): void {
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close()
  const focused = document.activeElement
  // The first field of the sign-in takes over what was typed before there was one.
  if (focused instanceof HTMLElement && focused.dataset.earlyLetters === undefined) focused.blur()
  document.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true, cancelable: true }),
  )
}
