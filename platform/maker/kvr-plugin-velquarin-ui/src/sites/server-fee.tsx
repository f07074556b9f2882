import { Button, Spinner, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import { useEffect, useMemo, useState } from 'react'
import { encode } from 'uqr'
import { language } from '../pages/language.ts'
import { buyServerTime, isPaid, orderCredits, readServerFees, type ServerFees } from './cloud-api.ts'
import type { Translate } from './texts.ts'

const PAYMENT_MS = 2000
const MAX_MONTHS = 60
/** In squares. Readers want it. */
const CODE_MARGIN = 4
/** In signs, each of which may need three of the 2,953 bytes that the largest code has. */
const LONGEST_CODE = 980
const CHANNELS = ['WECHAT', 'ALIPAY'] as const
type PaymentChannel = (typeof CHANNELS)[number]

/** Buys the server time without which the cloud takes no site, and the credits for that. */
export function ServerFee({ t, bought }: { t: Translate; bought: () => void }) {
  const [fees, setFees] = useState<ServerFees>()
  const [months, setMonths] = useState(1)
  const [order, setOrder] = useState<{ orderId: string; codeUrl: string; words: string }>()
  const { busy, refusal, attempt } = useAttempt()
  const load = () => attempt(async () => setFees(await readServerFees()))
  useEffect(() => void load(), [])
  useEffect(() => {
    if (!order) return
    const timer = setInterval(async () => {
      if (!(await isPaid(order.orderId).catch(() => false))) return
      setOrder(undefined)
      load()
    }, PAYMENT_MS)
    return () => clearInterval(timer)
  }, [order])

  if (!fees) return refusal ? <Refusal t={t} refusal={refusal} load={load} /> : <Spinner />
  const { balance, monthlyPrice } = fees
  const price = months * monthlyPrice
  const missing = Math.max(0, Math.ceil((price - balance) * 100) / 100)
  const buy = async () => {
    await buyServerTime(months, price)
    bought()
  }
  const wordsOf = (channel: PaymentChannel) => t(`fee.${channel}`, { amount: written(missing) })
  const orderBy = async (channel: PaymentChannel) => {
    setOrder({ ...(await orderCredits(missing, channel)), words: wordsOf(channel) })
  }
  return (
    <>
      <p>
        {t('fee.needed', { price: written(monthlyPrice), balance: written(balance) })}{' '}
        {missing > 0 && t('fee.missing', { amount: written(missing) })}
      </p>
      <label>
        {t('fee.months')}
        <input
          data-modal-autofocus
          type="number"
          min={1}
          max={MAX_MONTHS}
          value={months}
          disabled={order !== undefined}
          onChange={({ target }) => setMonths(Math.min(MAX_MONTHS, Math.max(1, Math.trunc(target.valueAsNumber) || 1)))}
        />
      </label>
      {order ? (
        <Payment t={t} {...order} />
      ) : (
        <div className="velquarin-cloud-steps">
          {missing ? (
            CHANNELS.map((channel) => (
              <Button key={channel} busy={busy} onClick={() => attempt(() => orderBy(channel))}>
                {wordsOf(channel)}
              </Button>
            ))
          ) : (
            <Button look="primary" busy={busy} onClick={() => attempt(buy)}>
              {t('fee.buy', { price: written(price) })}
            </Button>
          )}
        </div>
      )}
      {refusal && <p role="alert">{t(refusal)}</p>}
    </>
  )
}

function written(credits: number): string {
  return credits.toLocaleString(language())
}

/** To be scanned by the payment's own application. What a browser can open is a link, too. */
function Payment({ t, words, codeUrl }: { t: Translate; words: string; codeUrl: string }) {
  const code = useMemo(
    () => (codeUrl.length <= LONGEST_CODE ? encode(codeUrl, { border: CODE_MARGIN }) : undefined),
    [codeUrl],
  )
  const squares = code?.data.flatMap((row, y) => row.map((isDark, x) => (isDark ? `M${x} ${y}h1v1h-1z` : '')))
  return (
    <div role="status" className="velquarin-payment">
      <span>{words}</span>
      {squares && (
        <svg role="img" aria-label={t('fee.scan')} viewBox={`0 0 ${code!.size} ${code!.size}`}>
          <path d={squares.join('')} />
        </svg>
      )}
      <span>
        <Spinner /> {squares && t('fee.scan')}
      </span>
      {/^https?:/i.test(codeUrl) && (
        <a href={codeUrl} target="_blank" rel="noreferrer">
          {t('fee.pay')}
        </a>
      )}
    </div>
  )
}

function Refusal({ t, refusal, load }: { t: Translate; refusal: string; load: () => void }) {
  return (
    <>
      <p role="alert">{t(refusal)}</p>
      <Button onClick={load}>{t('retry')}</Button>
    </>
  )
}
