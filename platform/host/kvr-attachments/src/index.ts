import path from 'node:path'
import { ATTACHMENTS_PATH, IMAGE_LIMITS } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type {} from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import type { Attachments } from './attachment-store.ts'
import { AttachmentStore } from './attachment-store.ts'

export type { Attachments } from './attachment-store.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    attachments: Attachments
  }
}

export const name = 'attachments'

export function apply(ctx: Context): void {
  const store = new AttachmentStore(path.join(resolveKvrHome(), 'attachments'))
  ctx.provide('attachments', store)
  ctx.on('session/event', (_session, event) => {
    const { type, data } = event
    const content = type === 'user/message' ? data.content : type === 'tool/result' ? data.result.content : []
    for (const part of content) if (part.type === 'image') store.markSent(part.attachment.attachmentId)
  })
  // What a deleted conversation showed goes with it, unless another one shows it too.
  ctx.on('api-session/removed', () => store.removeUnused(() => findUsed(ctx)))
  ctx.inject(['connection'], (scope) => {
    const fetch = (request: Request) => answer(store, request)
    const route = {
      path: ATTACHMENTS_PATH,
      methods: ['GET', 'POST'],
      requestBody: 'buffered',
      maxBytes: IMAGE_LIMITS.maxImageBytes,
      fetch,
    } as const
    scope.effect(() => scope.connection.fetch.register(route), 'attachments: route')
  })
}

async function findUsed({ sessions, sessionPersistence }: Context): Promise<Set<string>> {
  const used = new Set<string>()
  for (const { header } of await sessions.list()) {
    for (const id of attachmentIdsIn((await sessionPersistence.read(header.id)) ?? '')) used.add(id)
  }
  return used
}

/** The images that a session's log speaks of. */
export function attachmentIdsIn(log: string): Set<string> {
  return new Set(Array.from(log.matchAll(/"attachmentId":"([0-9a-f-]{36})"/g), ([, id]) => id!))
}

async function answer(store: AttachmentStore, request: Request): Promise<Response> {
  const { searchParams } = new URL(request.url)
  try {
    if (request.method === 'POST') {
      const data = new Uint8Array(await request.arrayBuffer())
      return Response.json(await store.saveImage({ data, name: searchParams.get('name') ?? undefined }))
    }
    const id = searchParams.get('id') ?? ''
    const image = await store.find(id)
    const data = image && (await store.read(id))
    if (!data) return Response.json({ message: 'This image no longer exists.' }, { status: 404 })
    const headers = { 'content-type': image.mediaType, 'cache-control': 'private, max-age=31536000, immutable' }
    return new Response(new Uint8Array(data), { headers })
  } catch (error) {
    return Response.json({ message: (error as Error).message }, { status: 400 })
  }
}
