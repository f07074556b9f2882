import type { PageContext } from '@kestrove-ai/kvr-client'
import { PLUGIN_GRAPH_PATH } from '../shell/plugin-graph-contract.ts'

/** Keeps the page's plugins to what the host wants to run, also after a lost connection. */
export function applyPluginGraph(ctx: PageContext): void {
  ctx.inject(['modules'], (scope) => {
    scope.effect(() => {
      const events = new EventSource(PLUGIN_GRAPH_PATH)
      events.addEventListener('message', async ({ data }) => {
        try {
          await scope.modules.entries.sync(JSON.parse(data))
        } catch (error) {
          scope.logger.warn(error)
        }
      })
      return () => events.close()
    })
  })
}
