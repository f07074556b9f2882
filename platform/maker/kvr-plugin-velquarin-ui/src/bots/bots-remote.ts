import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'

/** The host's service for bots that are ready to be used. */
export const BOT_TEMPLATES_SERVICE = 'desktopBotTemplateMarket'
/** The name by which the page reaches it. */
export const BOTS_REMOTE = 'velquarinBots'

/** One version of a bot that can be added. */
export interface BotTemplate {
  id: string
  version: number
  name: string
  description: string
}

/** Offers the templates to the page as long as the host has them. */
export function offerBots(ctx: Context): void {
  ctx.inject([BOT_TEMPLATES_SERVICE, 'remotes'], (scope) => {
    const market = scope.get(BOT_TEMPLATES_SERVICE) as { list(): readonly BotTemplate[] }
    scope.effect(
      () => scope.remotes.register(BOTS_REMOTE, { templates: () => market.list().map(shown) }),
      'velquarin-ui: bots',
    )
  })
}

/** The rest of a template is for the bot alone. */
function shown({ id, version, name, description }: BotTemplate): BotTemplate {
  return { id, version, name, description }
}
