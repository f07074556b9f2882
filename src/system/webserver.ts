import type { WebServerConfig } from '@kestrove-ai/kvr-webserver'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'

const MOVES = 32

/**
 * The host's web server on the loopback address only. A port in use makes it try the next ones; one that this user may
 * not have leaves the choice to the system.
 */
export class DesktopWebServer extends WebServer {
  constructor(ctx: Context, config: WebServerConfig) {
    if (config.host !== '127.0.0.1') {
      throw new Error('kvr-plugin-desktop: Desktop WebServer requires a loopback host')
    }
    super(ctx, config)
  }

  override async [Service.start](): Promise<void> {
    const last = Math.min(this.config.port + MOVES, 65535)
    while (true) {
      try {
        return await super[Service.start]()
      } catch (error) {
        const { port } = this.config
        const { code } = error as NodeJS.ErrnoException
        const isPassedOver = code === 'EADDRINUSE' && port < last
        if (port === 0 || !(isPassedOver || code === 'EACCES')) throw error
        await super[Service.stop]().catch(() => undefined)
        // The next ones would be refused too: Unix keeps the low ports back, Windows whole ranges.
        this.config.port = isPassedOver ? port + 1 : 0
        if (!isPassedOver)
          this.ctx.logger.warn(`kvr-plugin-desktop: this user may not open port ${port}, so the system chooses one`)
      }
    }
  }
}

export default DesktopWebServer
