export type { ProxyEnvironment, ProxyRoute, SystemProxyConfig } from './policy.ts'
export { patient } from './requests.ts'
export type { ProxySession } from './routing.ts'
export { createSystemProxySession, installProxyPolicy, proxyEnvironmentForChild, proxyRouteFor } from './routing.ts'
