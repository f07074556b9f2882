import type { Sessions } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext, SlotProps, Slots } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import { withChanges, workspacePackage } from '../../../client-packages/index.ts'
import { type AnnotationSessionList, createAnnotationSessionList } from './annotation-session-list.ts'

/** Puts the sidebar's conversations on the page, under titles that can be read. */
export function applyDesktopWorkspace(ctx: PageContext): void {
  const annotated = createAnnotationSessionList(ctx.sessions)
  ctx.effect(() => annotated.dispose, 'desktop: annotation title presentation')
  ctx.on('connection/reset', annotated.reset)
  const sessions = withList(ctx.sessions, annotated.source)
  const slots = withTitles(ctx.slots, annotated)
  ctx.inject(['remoteAccess', 'contextMenus'], (scope) =>
    workspacePackage.apply(scope.extend({ sessions, slots }) as PageContext),
  )
}

/** The host's service, whose operations know nothing of another list. */
function withList(sessions: Sessions, list: Sessions['list']): Sessions {
  return new Proxy(sessions, {
    get(target, key) {
      if (key === 'list') return list
      const member = Reflect.get(target, key)
      return typeof member === 'function' ? member.bind(target) : member
    },
  })
}

/** The page's slots; what is registered for the list of conversations reads the one with these titles. */
function withTitles(slots: Slots, { source }: AnnotationSessionList): Slots {
  const register: Slots['register'] = (options, Component) => {
    if (options.name !== 'sidebar.workspaces') return slots.register(options, Component)
    const inject: typeof options.inject = (sessionId) => {
      const { hooks, ...given } = options.inject?.(sessionId) ?? {}
      return { ...given, hooks: { ...hooks, desktopSessions: source } }
    }
    return slots.register(
      { ...options, inject },
      ({ useDesktopSessions, ...props }: SlotProps & { useDesktopSessions: SlotProps['useSessions'] }) => (
        <Component {...props} useSessions={useDesktopSessions} />
      ),
    )
  }
  return withChanges(slots, { register })
}
