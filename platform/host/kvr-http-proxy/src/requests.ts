import type { ProxyPolicy } from './policy.ts'

// Imported, they would load Node's own `fetch` at once, which few starts need.
const http = process.getBuiltinModule('node:http')
const https = process.getBuiltinModule('node:https')

/** What `fetch` hands its requests to. Node keeps the one in use under these names. */
interface Dispatcher {
  dispatch(options: { origin?: string | URL }, handler: unknown): boolean
}
const NAMES = [Symbol.for('undici.globalDispatcher.1'), Symbol.for('undici.globalDispatcher.2')]
const slots = globalThis as unknown as Record<symbol, Dispatcher>

/** For `fetch`, as its `dispatcher`: goes where the others go, and waits for an answer as long as that takes. */
export const patient: Dispatcher = {
  dispatch: (options, handler) =>
    slots[NAMES[0]!]!.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 } as typeof options, handler),
}

/** Makes Node's own clients follow a policy at once; the answer gives them back as they were. */
export function routeRequests(policy: ProxyPolicy | undefined): () => void {
  const proxies = [policy?.http, policy?.https].filter((proxy) => proxy !== undefined)
  if (!policy || !proxies.length) return () => {}
  const dispatchers = new Map(proxies.map((proxy) => [proxy, proxyDispatcher(proxy)]))
  const before = { dispatcher: slots[NAMES[0]!]!, http: http.globalAgent, https: https.globalAgent }
  setDispatcher({
    dispatch(options, handler) {
      const proxy = options.origin && policy.proxyFor(new URL(options.origin))
      return (dispatchers.get(proxy || '') ?? before.dispatcher).dispatch(options, handler)
    },
  })
  const settings = { keepAlive: true, scheduling: 'lifo', timeout: 5_000, proxyEnv: agentEnvironment(policy) } as const
  http.globalAgent = new http.Agent(settings)
  https.globalAgent = new https.Agent(settings)
  return () => {
    setDispatcher(before.dispatcher)
    http.globalAgent = before.http
    https.globalAgent = before.https
  }
}

function setDispatcher(dispatcher: Dispatcher): void {
  for (const name of NAMES) slots[name] = dispatcher
}

/** Node makes a proxying dispatcher only as the global one, so it is taken from there at once. */
function proxyDispatcher(proxy: string): Dispatcher {
  const restore = http.setGlobalProxyFromEnv({ http_proxy: proxy, https_proxy: proxy, no_proxy: ',' })
  const dispatcher = slots[NAMES[0]!]!
  restore()
  return dispatcher
}

/** The agents know no subdomains unless they are told. */
function agentEnvironment({ http, https, child }: ProxyPolicy): Record<string, string | undefined> {
  const direct = (child.no_proxy ?? '').split(',').flatMap((entry) => [entry, `.${entry}`])
  return { http_proxy: http, https_proxy: https, no_proxy: direct.join(',') }
}
