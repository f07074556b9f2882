import type { ProxyEnvironment, ProxyRoute, SystemProxyConfig } from './policy.ts'
import { ProxyPolicy } from './policy.ts'
import { routeRequests } from './requests.ts'

type Report = (message: string) => void

export interface ProxySession {
  update(system: SystemProxyConfig): Promise<void>
  dispose(): Promise<void>
}

/** The newest one holds. */
const policies: ProxyPolicy[] = []
let restoreRequests = () => {}

/**
 * Sends this process's requests, and those of new children, where the environment says, else where
 * the system says. The answer brings back what held before; it may be called again.
 */
export function installProxyPolicy(
  system: SystemProxyConfig,
  environment: ProxyEnvironment,
  report: Report,
): () => void {
  const policy = new ProxyPolicy(system, environment, report)
  policies.push(policy)
  apply()
  return () => {
    const index = policies.indexOf(policy)
    if (index < 0) return
    policies.splice(index, 1)
    apply()
  }
}

/** The same for system settings that change while it holds. */
export async function createSystemProxySession(
  system: SystemProxyConfig,
  environment: ProxyEnvironment,
  report: Report,
): Promise<ProxySession> {
  let release = installProxyPolicy(system, environment, report)
  return {
    async update(next) {
      const before = release
      release = installProxyPolicy(next, environment, report)
      before()
    },
    async dispose() {
      release()
    },
  }
}

/** How a request to this address goes out now. */
export function proxyRouteFor(address: string | URL): ProxyRoute {
  const proxy = policies.at(-1)?.proxyFor(new URL(address))
  if (!proxy) return { proxied: false }
  const shown = new URL(proxy)
  shown.username = shown.password = ''
  return { proxied: true, proxy: shown.href }
}

/** The proxy variables of a new child, to be laid over what it inherits. */
export function proxyEnvironmentForChild(): ProxyEnvironment {
  return policies.at(-1)?.child ?? {}
}

function apply(): void {
  restoreRequests()
  restoreRequests = routeRequests(policies.at(-1))
}
