export type { FetchRoute } from './fetch-routes.ts'
export { HostConnection, HostConnection as default } from './host-connection.ts'
