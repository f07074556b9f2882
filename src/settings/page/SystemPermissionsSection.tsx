/*
 * Shows what the system allows and lets the user refresh it, ask for a permission or open the
 * system's settings. Each request goes through `permissionAction`: without an id it reads, with
 * one it posts an action, and either way the full list comes back and replaces the snapshot. That
 * happens on mount, when the window gains focus and after a press. Answers are checked against
 * `PERMISSION_IDS` and `STATUSES` first, so rendering looks up its labels without a fallback.
 */
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useEffectEvent, useState } from 'react'
import type {
  SystemPermission,
  SystemPermissionState,
  SystemPermissionsAnswer,
} from '../../system/system-permissions-contract.ts'
import { PERMISSION_IDS, SYSTEM_PERMISSIONS_PATH } from '../../system/system-permissions-contract.ts'
import { Group } from './settings-controls.tsx'
import type { SettingsTexts } from './texts/en.ts'

type Action = 'request' | 'open-settings'

const NAMES: Record<SystemPermission, string> = {
  microphone: 'permissionMicrophone',
  accessibility: 'permissionAccessibility',
  'screen-recording': 'permissionScreen',
  notifications: 'permissionNotifications',
}

/**
 * Also decides which statuses `isPermission` accepts: one without an entry here makes the whole
 * answer invalid, not just its row.
 */
const STATUSES: Record<SystemPermissionState['status'], string> = {
  granted: 'permissionGranted',
  denied: 'permissionDenied',
  'not-determined': 'permissionUndetermined',
  restricted: 'permissionRestricted',
  unknown: 'permissionUnknown',
  'not-applicable': 'permissionNotApplicable',
}

/** Asking again leads nowhere: the system remembers its answer. */
const DECIDED: readonly string[] = ['granted', 'denied', 'restricted']

/** What the system allows the application. Nothing of it is stored: every status is what the system said last. */
export function SystemPermissionsSection({
  t,
  request = permissionAction,
}: Pick<SlotProps<SettingsTexts>, 't'> & { request?: typeof permissionAction }) {
  // Undefined until the first good answer. A later failure leaves it alone, so the last list stays
  // visible beside the error.
  const [snapshot, setSnapshot] = useState<SystemPermissionsAnswer>()
  /** What runs: an action of one permission, or a refresh. */
  const [busy, setBusy] = useState<string>()
  const [error, setError] = useState(false)
  const [message, setMessage] = useState(false)

  // An effect event sees the current `request` on each call, so the effect below can keep empty
  // dependencies. It catches its own failures, which is why `follow` may drop the promise.
  const read = useEffectEvent(async () => {
    try {
      setSnapshot(await request())
      setError(false)
    } catch {
      setError(true)
    }
  })
  useEffect(() => {
    const follow = () => void read()
    follow()
    // A user who comes back from the system's settings sees what changed there.
    window.addEventListener('focus', follow)
    return () => window.removeEventListener('focus', follow)
  }, [])

  const act = async (work: string, id?: SystemPermission, action?: Action) => {
    setBusy(work)
    setError(false)
    setMessage(false)
    try {
      setSnapshot(await request(id, action))
      // A refresh has no id, so the advice to grant access appears after an action only.
      setMessage(id !== undefined)
    } catch {
      setError(true)
    } finally {
      setBusy(undefined)
    }
  }
  const button = (label: string, id?: SystemPermission, action?: Action) => {
    // Names the running work: 'request microphone' for an action, 'undefined undefined' for the
    // refresh. Both differ from the idle `undefined`, so the refresh button can be told apart as
    // busy too.
    const work = `${action} ${id}`
    return (
      <Button
        // The pressed one is not disabled: that would take the focus away.
        busy={busy === work}
        disabled={busy !== undefined && busy !== work}
        aria-description={id && t(NAMES[id])}
        onClick={() => act(work, id, action)}
      >
        {t(label)}
      </Button>
    )
  }

  // Asking needs `canRequest` and an undecided status: 'not-determined' can get the button,
  // 'denied' gets at most the one for the settings. Notifications send the same 'request' action
  // under the label of a test.
  return (
    <Group title={t('permissionsTitle')} intro={t('permissionsIntro')}>
      <div className="kvrDesktopSettings__actions">{button('permissionsRefresh')}</div>
      {!snapshot && !error && <p role="status">{t('loading')}</p>}
      {snapshot && (
        <ul className="kvrDesktopSettings__permissions">
          {snapshot.permissions.map(({ id, status, canRequest, canOpenSettings }) => (
            <li key={id}>
              <span>
                {t(NAMES[id])} — {t(STATUSES[status])}
              </span>
              {canRequest &&
                !DECIDED.includes(status) &&
                button(id === 'notifications' ? 'permissionsTest' : 'permissionsRequest', id, 'request')}
              {canOpenSettings && button('permissionsSettings', id, 'open-settings')}
            </li>
          ))}
        </ul>
      )}
      {message && <p role="status">{t('permissionsRequested')}</p>}
      {error && <p role="alert">{t('permissionsError')}</p>}
    </Group>
  )
}

/** Reads the permissions, after the given action when there is one. */
export async function permissionAction(id?: SystemPermission, action?: Action): Promise<SystemPermissionsAnswer> {
  const response = await fetch(SYSTEM_PERMISSIONS_PATH, {
    credentials: 'same-origin',
    redirect: 'error',
    cache: 'no-store',
    ...(id === undefined
      ? { method: 'GET', headers: { Accept: 'application/json' } }
      : {
          method: 'POST',
          headers: { Accept: 'application/json', 'Content-Type': 'application/json' },
          body: JSON.stringify({ id, action }),
        }),
  })
  const answer: unknown = await response.json()
  if (!response.ok) throw new Error('permissions unavailable')
  const permissions = (answer as Partial<SystemPermissionsAnswer> | null)?.permissions
  // Length and position must both match: `every` hands `isPermission` the index, so a permission
  // that is missing, surplus or out of place fails the whole answer.
  if (!Array.isArray(permissions) || permissions.length !== PERMISSION_IDS.length || !permissions.every(isPermission)) {
    throw new Error('invalid permissions response')
  }
  return { permissions }
}

/**
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing as a status, and a missing
 * status becomes 'undefined', which is no key either.
 */
function isPermission(value: Partial<SystemPermissionState> | null, index: number): boolean {
  return (
    value?.id === PERMISSION_IDS[index] &&
    Object.hasOwn(STATUSES, String(value?.status)) &&
    typeof value?.canRequest === 'boolean' &&
    typeof value.canOpenSettings === 'boolean'
  )
}
