/*
 * Renders the signed-in user's page from the current sign-in snapshot and sends the user's choices
 * back as actions. Results are not taken from the replies: each action ends in a new snapshot,
 * which redraws the page. Actions that abandon the present account or organisation first ask
 * mayLeave, while the others go straight to send(). While an organisation is being chosen, the
 * list of tenants replaces the security and usage panels. If the page goes away in the middle of a
 * choice, its cleanup cancels the choice.
 */
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import type { VelquarinAuthClient } from 'kvr-plugin-velquarin-provider/client'
import { useEffect, useRef, useState } from 'react'
import type { AccountLeaving } from '../sign-in-contract.ts'
import { DesktopAccountSecurity } from './DesktopAccountSecurity.tsx'
import { DesktopAccountUsage } from './DesktopAccountUsage.tsx'
import { keepFocus } from './keep-focus.ts'
import { LoginIcon } from './login-field.tsx'
import { mayLeave } from './may-leave.ts'
import { type AuthAction, requiresAuthenticationGate, useAuth } from './use-auth.ts'

type Props = Pick<SlotProps, 'useSessions' | 'useWorkspaces'> & { authClient: VelquarinAuthClient }

const TITLE_ID = 'kvr-vlq-account-settings-title'
const OVERVIEW_TITLE_ID = 'kvr-vlq-account-overview-title'

/** Who is signed in, for which organisation, and what there is to change about that. */
export function DesktopAccountSettings({ useSessions, useWorkspaces, authClient }: Props) {
  const { auth, request } = useAuth(authClient)
  const sessions = useSessions(({ ids }) => ids.length)
  const workspaces = useWorkspaces(({ items }) => items.length)
  // One flag for all buttons of this page, so that a second action can't be started from here
  // while the first is under way.
  const [busy, setBusy] = useState(false)
  // A ref, because the cleanup needs the request that is latest at the time of unmounting, not the
  // one known when the effect was set up.
  const running = useRef<Promise<unknown>>(undefined)
  // Until the choice is made nobody gets at what belongs to an organisation. Whoever leaves keeps theirs.
  useEffect(() => {
    // Waits first, then looks. If the page closes right after the switch was requested, the
    // snapshot doesn't show a choice yet, and checking at once would leave it open.
    const keepOrganisation = async () => {
      // It may be the beginning of a choice, or its end.
      await running.current
      // Read from the client itself, since the auth value of the last render is out of date by
      // now. If the choice has already ended, nothing is sent.
      if (authClient.getSnapshot().selection === 'switch') await request({ action: 'cancel-tenant-selection' })
    }
    // Nobody is left to show an error to after unmounting, so a failed cancellation is swallowed
    // instead of becoming an unhandled rejection.
    return () => void keepOrganisation().catch(() => undefined)
  }, [authClient, request])
  // Has to stand below the hooks, which React requires to run in the same order on each render.
  if (requiresAuthenticationGate(auth)) return null

  const { user = {}, tenant, tenants = [], warning } = auth
  const isSwitching = auth.status === 'tenant-selection'
  // Uses || and not ??, so an empty name also falls through to the phone.
  const label = user.name || user.phone || 'Velquarin用户'
  // Sends without asking about unsaved work. A failed request ends like a successful one, with the
  // buttons enabled again.
  const send = async (action: AuthAction) => {
    setBusy(true)
    // What the service says is in the next snapshot.
    running.current = request(action).catch(() => undefined)
    await running.current
    setBusy(false)
  }
  /** What is on its way for this account or organisation would be lost. */
  const leave = async (action: AuthAction, by?: AccountLeaving) => {
    setBusy(true)
    if (await mayLeave(by)) await send(action)
    setBusy(false)
  }

  // The keys below decide what starts anew: the security panel for another organisation or user,
  // the usage panel also for another phone. They are written as JSON so that neighbouring values
  // can't run together: 'a' with 'bc' differs from 'ab' with 'c'. The avatar takes the first code
  // point of the label, not the first code unit, which keeps rare characters whole.
  return (
    <section ref={keepFocus} lang="zh-CN" className="kvrVlqAccountSettings" aria-labelledby={TITLE_ID} tabIndex={-1}>
      <header>
        <h2 id={TITLE_ID}>个人资料</h2>
        <p>管理账号信息、登录安全与使用情况。</p>
      </header>
      <div className="kvrVlqAccountSettings__card">
        <div className="kvrVlqAccountSettings__identity">
          <span className="kvrVlqAccountSettings__avatar" aria-hidden>
            {[...label][0]}
          </span>
          <div>
            <strong>{label}</strong>
            {user.phone && user.phone !== label && <span>{user.phone}</span>}
          </div>
          {!isSwitching && (
            <button type="button" data-danger="" disabled={busy} onClick={() => void leave({ action: 'logout' })}>
              {busy ? '处理中…' : '退出登录'}
            </button>
          )}
        </div>
        <div className="kvrVlqAccountSettings__organisation">
          <LoginIcon name="building" size={20} />
          <div>
            <span>当前企业</span>
            <strong>{tenant?.name}</strong>
            {tenant?.roleName && <span className="kvrVlqAccountSettings__chip">{tenant.roleName}</span>}
          </div>
          {!isSwitching && (
            <button type="button" disabled={busy} onClick={() => void send({ action: 'start-tenant-selection' })}>
              切换企业
            </button>
          )}
        </div>
      </div>
      {isSwitching ? (
        <fieldset className="kvrVlqAccountSettings__choices" aria-label="选择企业" disabled={busy}>
          {tenants.map(({ id, name, roleName }) => (
            <button
              key={id}
              type="button"
              aria-pressed={id === tenant?.id}
              onClick={() => {
                const choice = { action: 'select-tenant', tenantId: id } as const
                // Choosing the present organisation leaves nothing behind, so the question is
                // skipped, but the action is still sent because it ends the choice.
                void (id === tenant?.id ? send(choice) : leave(choice, 'switch-organisation'))
              }}
            >
              <strong>{name}</strong>
              <span>{roleName}</span>
              {id === tenant?.id && <span className="kvrVlqAccountSettings__chip">当前</span>}
            </button>
          ))}
          <button
            type="button"
            className="kvrVlqAccountSettings__cancel"
            onClick={() => void send({ action: 'cancel-tenant-selection' })}
          >
            取消切换
          </button>
        </fieldset>
      ) : (
        <>
          {user.id && (
            <DesktopAccountSecurity
              key={JSON.stringify([tenant?.id, user.id])}
              accountId={user.id}
              tenantId={tenant!.id}
              authClient={authClient}
            />
          )}
          <DesktopAccountUsage key={JSON.stringify([tenant?.id, user.id, user.phone])} authSnapshot={auth} />
        </>
      )}
      <section className="kvrVlqAccountSettings__card" aria-labelledby={OVERVIEW_TITLE_ID}>
        <h3 id={OVERVIEW_TITLE_ID} className="kvrVlqAccountSettings__cardTitle">
          使用概况
        </h3>
        <p>你的聊天记录与工作区概况。</p>
        <dl aria-label="使用统计" className="kvrVlqAccountSettings__metrics">
          <ProfileMetric value={sessions} label="聊天总数" />
          <ProfileMetric value={workspaces} label="工作区" />
        </dl>
      </section>
      {warning && <p role="alert">{warning}</p>}
    </section>
  )
}

/**
 * A count of 0 is shown as 0, since React renders the number zero.
 */
function ProfileMetric({ value, label }: { value: number; label: string }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value}</dd>
    </div>
  )
}
