import { useStore } from '@kestrove-ai/kvr-client-store'
import type { VelquarinAuthClient, VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { useLayoutEffect, useState } from 'react'

/** What a page may ask the service for, with what the user has typed for it. */
export type AuthAction = Parameters<VelquarinAuthClient['request']>[0]

/** How the sign-in stands, always the newest, and the way to change it. */
export function useAuth(client: VelquarinAuthClient) {
  return { auth: useStore(client), request: client.request }
}

/** A user who changes the organisation stays signed in meanwhile. */
export function requiresAuthenticationGate({ status, selection }: VelquarinAuthSnapshot): boolean {
  return status !== 'authenticated' && !(status === 'tenant-selection' && selection === 'switch')
}

/** How many there are from `now` until the time that the text names. */
export function seconds(until: string | undefined, now: number): number {
  return until === undefined ? 0 : Math.max(0, Math.ceil((Date.parse(until) - now) / 1000))
}

/** Counts down, once a second. 0 without a time. */
export function useSecondsUntil(until: string | undefined): number {
  const [now, setNow] = useState(Date.now)
  useLayoutEffect(() => {
    if (until === undefined) return undefined
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [until])
  return seconds(until, now)
}
