/*
 * Fakes what the WeChat sign-in talks to: fetch for the host's routes, the bridge on window, and
 * an auth client over a snapshot store. Requests are recorded before they are answered, so a test
 * can see one that is still pending.
 */
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type { VelquarinAuthClient, VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { onTestFinished, vi } from 'vitest'
import type { DesktopWechatCallback } from '../../sign-in-contract.ts'

type Asked = Record<string, string>
type Answer = object | ((asked: Asked) => object | Promise<object>)

/** Another origin than the page's. Nothing answers there. */
export const SCAN_PAGE = 'http://127.0.0.1:9/scan'

/** The host's routes and the desktop's bridge. `answers` go by action; what was asked is in `calls`. */
export function fakeDesktop(answers: Record<string, Answer>) {
  const calls: Asked[] = []
  /** The state whose scan the desktop waits for. */
  const bridge = { awaited: '', listener: (_: DesktopWechatCallback) => {}, refuses: false }
  window.kvrDesktopWechatBinding = {
    async begin(state) {
      if (bridge.refuses) throw new Error('WECHAT_FORBIDDEN')
      bridge.awaited = state
    },
    async cancel(state) {
      // Cancelling an older state leaves a newer one awaited, so cancelling 'b' after 'c' has
      // begun changes nothing.
      if (bridge.awaited === state) bridge.awaited = ''
    },
    onCallback(listener) {
      bridge.listener = listener
      return () => {
        bridge.listener = () => {}
      }
    },
  }
  const load = globalThis.fetch
  vi.stubGlobal('fetch', async (route: string, init: RequestInit) => {
    if (!String(route).startsWith('/api/')) return load(route, init)
    // The action in the body overrides the route, which stays as the name of a request without
    // one.
    const asked: Asked = { action: route, ...JSON.parse(String(init.body ?? '{}')) }
    calls.push(asked)
    // An action without an answer, such as cancel, gets this one, so tests need not list it.
    const answer = answers[asked.action!] ?? { status: 'cancelled' }
    const said = typeof answer === 'function' ? await answer(asked) : answer
    // A ready Response goes out as it is, for bad statuses or bodies, and can be read once.
    return said instanceof Response ? said : Response.json(said)
  })
  onTestFinished(() => {
    vi.unstubAllGlobals()
    delete window.kvrDesktopWechatBinding
  })
  return {
    answers,
    calls,
    bridge,
    actions: () => calls.map(({ action }) => action),
    scan: (state: string, code = 'code') => bridge.listener({ state, code }),
  }
}

export function fakeAuth(initial: VelquarinAuthSnapshot) {
  const { getSnapshot, subscribe, set } = createSnapshotStore(initial)
  const client = {
    getSnapshot,
    subscribe,
    request: vi.fn<VelquarinAuthClient['request']>(async () => getSnapshot()),
    refresh: vi.fn<VelquarinAuthClient['refresh']>(async () => getSnapshot()),
  }
  return { client, set }
}
