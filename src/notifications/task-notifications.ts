import type { DesktopAttentionOutcome } from '../window/notification-window.ts'

/** What a plugin that runs tasks of its own wants to tell of one. */
export interface TaskNotice {
  key: string
  sessionId: string
  kind: 'approval' | 'question' | 'completed' | 'failed' | 'blocked'
  /** Of the task. */
  title: string
  /** What a completed task has said last. */
  text?: string
  toolName?: string
  displayReason?: { en?: string; zh?: string }
  /** Where a reply goes. */
  replyTarget?: string
}

export interface TaskNotificationOwner {
  ownsSession(sessionId: string): boolean
  ownsApproval?(sessionId: string): boolean
  ownsReplyTarget?(target: string): boolean
}

/** Nothing when the user has not answered, or may not answer any more. */
type Present = (notice: TaskNotice, signal: AbortSignal) => Promise<DesktopAttentionOutcome | undefined>

export type DesktopTaskNotifications = ReturnType<typeof createTaskNotifications>

/** The service `desktopTaskNotifications`: other plugins' tasks are told of as the user's own, and by them alone. */
export function createTaskNotifications(present: Present) {
  const providers = new Map<string, { owner: TaskNotificationOwner; lifetime: AbortController }>()
  let isDisposed = false
  const isOwned = (by: (owner: TaskNotificationOwner) => boolean | undefined) =>
    [...providers.values()].some(({ owner }) => by(owner) === true)

  return {
    register(name: string, owner: TaskNotificationOwner) {
      if (isDisposed || !name.trim() || providers.has(name)) {
        throw new Error('Task notification provider is disposed, already registered or invalid')
      }
      const registration = { owner, lifetime: new AbortController() }
      providers.set(name, registration)
      return {
        async notify(notice: TaskNotice, signal?: AbortSignal): Promise<DesktopAttentionOutcome | undefined> {
          const lifetime = AbortSignal.any([registration.lifetime.signal, ...(signal ? [signal] : [])])
          if (lifetime.aborted || !owner.ownsSession(notice.sessionId)) return undefined
          const outcome = await present({ ...notice, key: `plugin:${name}:${notice.key}` }, lifetime)
          if (lifetime.aborted) return undefined
          const { sessionId, replyTarget } = notice
          const isStillOwned =
            outcome?.kind === 'reply' && replyTarget !== undefined
              ? owner.ownsReplyTarget?.(replyTarget)
              : owner.ownsSession(sessionId)
          return isStillOwned ? outcome : undefined
        },
        dispose() {
          if (providers.get(name) === registration) providers.delete(name)
          registration.lifetime.abort()
        },
      }
    },
    ownsSession: (id: string) => isOwned((owner) => owner.ownsSession(id)),
    ownsApproval: (id: string) => isOwned((owner) => owner.ownsApproval?.(id)),
    dispose() {
      isDisposed = true
      for (const { lifetime } of providers.values()) lifetime.abort()
      providers.clear()
    },
  }
}
