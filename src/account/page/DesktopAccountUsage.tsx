/*
 * Fetches the balances of the signed-in organisation and shows them, or a message that they can't
 * be read. Each result is stored with the snapshot and revision it was requested for. A new
 * snapshot or a press on the button makes the stored result outdated at once, which counts as
 * loading until the matching answer arrives. Answers are checked in full before they are shown,
 * and every kind of failure ends as a missing usage.
 */
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { VELQUARIN_USAGE_ROUTE } from 'kvr-plugin-velquarin-provider/contracts'
import { useEffect, useId, useState } from 'react'
import { isRecord } from '../../common/records.ts'
import { formatVelquarinUsageBalance, parseVelquarinUsageBalance } from './usage-balance.ts'

/**
 * Amounts may come as text or as a number. Both go through the same parser when checked.
 */
type Balance = string | number

/**
 * The part of the answer that is used here. isUsage checks each of these fields, so a field added
 * here needs a check there.
 */
interface Usage {
  accountBalance: Balance
  packageDetails: { categoryCode: string; categoryName: string; balance: Balance; unit: string }[]
}

/** These have pages of their own. */
const HIDDEN_PACKAGES = ['INQUIRY', 'seo_article']

const TITLE_ID = 'kvr-vlq-account-usage-title'

/** What the organisation has paid for and not used yet. Asked for again whenever something changes about the sign-in. */
export function DesktopAccountUsage({ authSnapshot }: { authSnapshot: VelquarinAuthSnapshot }) {
  // Only counts the presses on the refresh button. A new value runs the effect again although the
  // snapshot is the same.
  const [revision, setRevision] = useState(0)
  // Undefined until the first answer. Afterwards a missing usage inside it means that the reading
  // failed.
  const [read, setRead] = useState<{ usage?: Usage; authSnapshot: VelquarinAuthSnapshot; revision: number }>()
  useEffect(() => {
    const reading = new AbortController()
    // The catch comes before the then, so a failure is stored as well and ends the loading. An
    // aborted reading also gets there, but is dropped so that it can't overwrite a newer one.
    readUsage(reading.signal)
      .catch(() => undefined)
      .then((usage) => reading.signal.aborted || setRead({ usage, authSnapshot, revision }))
    // Runs on unmounting and before each new reading, so at most one reading can still store its
    // result.
    return () => reading.abort()
  }, [authSnapshot, revision])
  // Worked out while rendering, so old figures aren't drawn even once for a new sign-in. Snapshots
  // are compared by identity. If revision 0 was read and the button makes it 1, this is true until
  // the answer for 1 is stored. Before the first answer the left side is already true, so
  // read.revision isn't touched.
  const isLoading = read?.authSnapshot !== authSnapshot || read.revision !== revision

  return (
    <section className="kvrVlqAccountSettings__card kvrVlqAccountUsage" aria-labelledby={TITLE_ID}>
      <header className="kvrVlqAccountSettings__sectionHeader">
        <div>
          <h3 id={TITLE_ID} className="kvrVlqAccountSettings__cardTitle">
            账户与服务余额
          </h3>
          <p>查看当前账户余额与各服务的可用余额。</p>
        </div>
        <button type="button" disabled={isLoading} onClick={() => setRevision((before) => before + 1)}>
          {isLoading ? '刷新中…' : '刷新余额'}
        </button>
      </header>
      {isLoading ? (
        <p role="status">正在读取账户余额…</p>
      ) : read.usage ? (
        <UsageDetails usage={read.usage} />
      ) : (
        <p role="alert">暂时无法读取账户余额，请点击“刷新余额”重试。</p>
      )}
    </section>
  )
}

/**
 * Expects a usage that has passed isUsage. The account balance is shown even if no package remains
 * after filtering.
 */
function UsageDetails({ usage }: { usage: Usage }) {
  const id = useId()
  // The codes are compared exactly, including upper and lower case.
  const packages = usage.packageDetails.filter(({ categoryCode }) => !HIDDEN_PACKAGES.includes(categoryCode))
  return (
    <>
      <p className="kvrVlqAccountUsage__account">
        <span>账户余额</span>
        <strong>{formatVelquarinUsageBalance(usage.accountBalance)}</strong>
      </p>
      {packages.length === 0 ? (
        <p role="status">暂无服务余额明细。</p>
      ) : (
        <div className="kvrVlqAccountUsage__packages">
          {packages.map(({ categoryCode, categoryName, balance, unit }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: nothing says that a service has only one package.
            <section key={`${index} ${categoryCode}`} aria-labelledby={`${id}${index}`}>
              <h4 id={`${id}${index}`}>{categoryName}</h4>
              <p>
                <span className="kvrVlqAccountUsage__label">可用余额</span>
                <strong>{formatVelquarinUsageBalance(balance)}</strong>
                {unit && <small>{unit}</small>}
              </p>
            </section>
          ))}
        </div>
      )}
    </>
  )
}

async function readUsage(signal: AbortSignal): Promise<Usage | undefined> {
  const headers = { accept: 'application/json' }
  // Balances change outside the page, so the browser's cache is bypassed. The signal ends the
  // request when its reading is given up.
  const response = await fetch(VELQUARIN_USAGE_ROUTE, { headers, cache: 'no-store', signal })
  // With an error status this is false, which isUsage refuses, so the body isn't read. A body that
  // is no JSON rejects instead, and the caller turns that into undefined.
  const answer: unknown = response.ok && (await response.json())
  return isUsage(answer) ? answer : undefined
}

/**
 * All or nothing: one package with a missing unit or an unreadable balance discards the whole
 * answer, so a partial list can't pass for a complete one. An empty list is valid.
 */
function isUsage(value: unknown): value is Usage {
  return (
    isRecord(value) &&
    isBalance(value.accountBalance) &&
    Array.isArray(value.packageDetails) &&
    value.packageDetails.every(
      (entry) =>
        isRecord(entry) &&
        [entry.categoryCode, entry.categoryName, entry.unit].every((text) => typeof text === 'string') &&
        isBalance(entry.balance),
    )
  )
}

/**
 * Compared with undefined and not tested for truth, so a balance that parses to 0 is still a
 * balance.
 */
const isBalance = (value: unknown) => parseVelquarinUsageBalance(value) !== undefined
