export type { IndexRow } from './index-page.ts'
export type { RouteHandler, WebServerConfig } from './web-server.ts'
export { refuseUpgrade, WebServer, WebServer as default } from './web-server.ts'
