import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { DesktopRuntime } from '../window/desktop-runtime.ts'

/** The list of conversations shows that an agent waits for its page, also before its next step there. */
export function followTakenPages(ctx: Context, { agentBrowser }: Pick<DesktopRuntime, 'agentBrowser'>): () => void {
  const taken = new Set<string>()
  return agentBrowser.subscribe(({ sessionId: id, ownerSessionId, owner }) => {
    if (owner !== 'human' || taken.has(id)) return
    taken.add(id)
    const back = agentBrowser.handedBack(id).finally(() => taken.delete(id))
    ctx.get('userRequests')?.waitElsewhere(ctx.get('agents')?.get(ownerSessionId), 'approval', back)
  })
}
