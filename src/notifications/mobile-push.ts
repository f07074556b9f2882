import { z } from 'zod'

const Id = z
  .string()
  .max(256)
  .refine((id) => id.trim() !== '')

const Notice = z
  .object({
    eventId: Id,
    userId: Id,
    installationId: Id,
    sessionId: Id,
    turnId: Id,
    kind: z.enum(['completed', 'failed', 'approval', 'question']),
  })
  .readonly()

export type MobilePushNotice = z.infer<typeof Notice>

export type MobilePushResult = 'handled' | 'failed' | 'cancelled' | 'invalid' | 'unconfigured'

export type MobilePushSender = (notice: MobilePushNotice, signal: AbortSignal) => unknown

export type DesktopMobilePush = ReturnType<typeof createMobilePush>

/** The service `desktopMobilePush`: through it, plugins reach the user's phone by the one plugin that can. */
export function createMobilePush() {
  let current: { send: MobilePushSender; lifetime: AbortController } | undefined
  let isDisposed = false

  return {
    register(send: MobilePushSender): () => void {
      if (isDisposed || current) throw new Error('Mobile push adapter is disposed or already registered')
      const registration = { send, lifetime: new AbortController() }
      current = registration
      return () => {
        if (current === registration) current = undefined
        registration.lifetime.abort()
      }
    },
    async notify(notice: MobilePushNotice, signal?: AbortSignal): Promise<MobilePushResult> {
      if (isDisposed || signal?.aborted) return 'cancelled'
      const { success, data } = Notice.safeParse(notice)
      if (!success) return 'invalid'
      if (!current) return 'unconfigured'
      const { send, lifetime } = current
      return push(send, data, AbortSignal.any([lifetime.signal, ...(signal ? [signal] : [])]))
    },
    dispose(): void {
      isDisposed = true
      current?.lifetime.abort()
      current = undefined
    },
  }
}

/** A sender that doesn't mind the signal doesn't keep its caller waiting. */
async function push(send: MobilePushSender, notice: MobilePushNotice, signal: AbortSignal): Promise<MobilePushResult> {
  const cancelled = Promise.withResolvers<void>()
  signal.addEventListener('abort', () => cancelled.resolve(), { once: true })
  const sent = Promise.try(send, notice, signal)
  const result = await Promise.race([sent, cancelled.promise]).then(
    () => 'handled' as const,
    () => 'failed' as const,
  )
  return signal.aborted ? 'cancelled' : result
}
