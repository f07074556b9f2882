/*
 * Switches `search` and `fetch` off in the web tools plugin's configuration while their providers
 * cannot answer, and refuses calls that arrive regardless. Two followers, one for readiness and
 * one for credentials, look again on events and report into one shared state. When that state
 * really changes, the running instances are updated and their configuration passes through the
 * `internal/config` listener again. Calls do not rely on this state: each web call asks the web
 * service anew, for the provider of its own conversation.
 */
import { environmentCredential } from '@kestrove-ai/kvr-credentials'
import type {} from '@kestrove-ai/kvr-launch-environment'
import type {} from '@kestrove-ai/kvr-settings'
import type {} from '@kestrove-ai/kvr-tools'
import type { Web } from '@kestrove-ai/kvr-web'
import type { Context, Fiber } from '@kestrove-ai/ravlin'
import { isRecord } from '../common/records.ts'
import { settingsValue } from './shell-spec.ts'

/** The host's plugin that brings the tools `web_search` and `web_fetch`. */
const WEB_TOOLS_PLUGIN = 'tool-web'
const OFFICIAL_SEARCH = 'kestrove-official'
const SEARCH_NAMESPACES = ['web', 'web-search-kestrove', 'web-kestrove-api']

const EVERYWHERE = { global: true }

/**
 * Agents are offered only web tools that can answer: one whose provider lacks its credentials is left out,
 * and called all the same it fails. The settings stay as the user has them, and nothing is ever switched on.
 */
export function installDesktopWebSearchPolicy(ctx: Context): void {
  /** The running instances of the plugin, each with the configuration that it would have without this. */
  const instances = new Map<Fiber, unknown>()
  // Search starts as off, since it needs `authenticate`, until a credential look has found a key.
  // Fetch starts as on, until a readiness look says otherwise.
  const can = { authenticate: false, search: true, fetch: true }

  // Takes part of the state. When nothing in it differs, as with `{ authenticate: false }` at the
  // start, it returns early and the tools are not configured again for nothing.
  const change = (next: Partial<typeof can>) => {
    if (Object.entries(next).every(([name, value]) => can[name as keyof typeof can] === value)) return
    Object.assign(can, next)
    for (const [instance, config] of instances) {
      // An instance without a uid has ended and is dropped. The others are updated with the
      // configuration kept from before narrowing, so a `search: false` added earlier does not
      // stick.
      if (instance.uid === null) instances.delete(instance)
      else instance.update(config, true).catch((error) => ctx.logger.warn('Web tools could not be configured', error))
    }
  }

  ctx.on(
    'tools/execute',
    async (execution, next) => {
      const { name, agent, signal } = execution
      if (name === 'web_search' || name === 'web_fetch') {
        const provider = agent?.session.request?.provider
        // A readiness check that fails counts as not ready, and its error goes no further, because
        // it may quote a key.
        const isReady = await isToolReady(ctx.get('web'), name, provider).catch(() => false)
        // The call may have been stopped during the wait; it then ends with the signal's reason,
        // neither running nor being reported as disabled.
        signal.throwIfAborted()
        // A ready provider is not enough: the tool must also be known for this agent, or a
        // switched-off tool would run.
        if (!isReady || !ctx.get('tools')?.get(name, agent))
          throw new Error('Web tool is disabled or its selected provider has no configured credentials.')
      }
      return next()
    },
    EVERYWHERE,
  )

  ctx.on(
    'internal/config',
    (instance, next) => {
      const config = next()
      if (instance.runtime.name !== WEB_TOOLS_PLUGIN) return config
      // Remembered before anything is switched off, as `change` has to start from the user's own
      // values.
      instances.set(instance, config)
      // With no key found, `{ fetch: true, other: 1 }` becomes `{ fetch: true, other: 1, search:
      // false }`. Keys are added just as false, so what the user has switched off stays off.
      return {
        ...(isRecord(config) && config),
        ...(!(can.authenticate && can.search) && { search: false }),
        ...(!can.fetch && { fetch: false }),
      }
    },
    EVERYWHERE,
  )

  ctx.on(
    'internal/plugin',
    (instance) => {
      if (instance.uid === null) instances.delete(instance)
    },
    EVERYWHERE,
  )

  ctx.inject(['web'], (scope) => followReadiness(scope, change))
  ctx.inject(['settings', 'credentials'], (scope) => followCredentials(scope, change))
}

async function isToolReady(web: Web | undefined, tool: 'web_search' | 'web_fetch', provider: string | undefined) {
  if (!web) return false
  return tool === 'web_fetch' ? web.fetchReady(provider) : web.searchReady(provider)
}

type Change = (next: { authenticate?: boolean; search?: boolean; fetch?: boolean }) => void

/** What the host's providers say of themselves. */
function followReadiness(ctx: Context, change: Change): void {
  const { web } = ctx
  const look = newestOnly(async () => {
    // Settled separately, so one provider's failure leaves the other's answer standing: a ready
    // search and a throwing fetch give `{ search: true, fetch: false }`.
    const [search, fetch] = await Promise.allSettled([web.searchReady(), web.fetchReady()])
    return { search: search.status === 'fulfilled' && search.value, fetch: fetch.status === 'fulfilled' && fetch.value }
  }, change)
  ctx.effect(() => look.end)
  for (const event of [
    'web/providers-changed',
    'credentials/reference-updated',
    'credentials/record-updated',
    'settings/document-updated',
  ]) {
    ctx.on(event, look.start, EVERYWHERE)
  }
  // The events tell of later changes alone, so the present state needs a look of its own.
  look.start()
}

/** The official search also needs a key. */
function followCredentials(ctx: Context, change: Change): void {
  const look = newestOnly(
    async () => ({
      authenticate: await hasSearchCredentials(ctx).catch((error) => {
        ctx.logger.warn('Could not check web search credentials', error)
        return false
      }),
    }),
    change,
  )
  ctx.effect(() => () => {
    // Ended before the reset; otherwise a look still under way could set `authenticate` back to
    // true afterwards.
    look.end()
    change({ authenticate: false })
  })
  ctx.on('credentials/reference-updated', look.start, EVERYWHERE)
  // Settings of other namespaces do not start a look.
  ctx.on('settings/document-updated', (ns) => SEARCH_NAMESPACES.includes(ns) && look.start(), EVERYWHERE)
  look.start()
}

async function hasSearchCredentials(ctx: Context): Promise<boolean> {
  const environment = ctx.get('launchEnvironment')?.get('KVR_WEB_SEARCH_PROVIDER')?.value
  // The user's setting comes first, then the environment, then the official provider.
  const provider = settingsValue(ctx, 'web')?.searchProvider ?? environment ?? OFFICIAL_SEARCH
  // Keys of other providers are not examined here; whether those can answer is left to the
  // readiness look.
  if (provider !== OFFICIAL_SEARCH) return true
  const official = settingsValue(ctx, 'web-search-kestrove')
  if (!official) return false
  const { apiKey, apiKeyEnv = 'KESTROVE_API_KEY' } = official
  // A key of blanks, such as `' '`, counts as none, and the environment reference is asked in its
  // place.
  if (typeof apiKey === 'string' && apiKey.trim()) return true
  return (await ctx.credentials.describe(environmentCredential(String(apiKeyEnv)))).configured
}

/** Looks that may overlap: only the newest has its say, and none after the end. */
function newestOnly<T>(look: () => Promise<T>, tell: (found: T) => void) {
  // Counts the looks begun. If look 2 starts while look 1 runs, `newest` is 2; look 1 then finds
  // its own 1 outdated and keeps silent, even if it ends last. `end` raises the count once more,
  // which silences look 2 as well.
  let newest = 0
  return {
    async start(): Promise<void> {
      newest += 1
      const own = newest
      const found = await look()
      if (own === newest) tell(found)
    },
    end(): void {
      newest += 1
    },
  }
}
