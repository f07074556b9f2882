export type { IndexRow } from './index-page.ts'
export type { Route, RouteHandler, UpgradeHandler, WebServerConfig } from './web-server.ts'
export { WebServer, WebServer as default } from './web-server.ts'
