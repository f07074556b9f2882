import type { WebServerConfig } from '@kestrove-ai/kvr-webserver'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'

const MOVES = 32

/** The host's web server on the loopback address only. A port in use makes it try the next ones. */
export class DesktopWebServer extends WebServer {
  constructor(ctx: Context, config: WebServerConfig) {
    if (config.host !== '127.0.0.1') {
      throw new Error('kvr-plugin-desktop: Desktop WebServer requires a loopback host')
    }
    super(ctx, config)
  }

  override async [Service.start](): Promise<void> {
    const first = this.config.port
    const last = first === 0 ? 0 : Math.min(first + MOVES, 65535)
    while (true) {
      try {
        return await super[Service.start]()
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || this.config.port >= last) throw error
        await super[Service.stop]().catch(() => undefined)
        this.config.port += 1
      }
    }
  }
}

export default DesktopWebServer
