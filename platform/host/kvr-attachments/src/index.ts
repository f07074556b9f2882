/*
 * Provides the image store, serves it over one HTTP route and removes images that are no longer
 * needed. An uploaded image counts as unsent until a session event mentions it; from then on the
 * `attachmentIds` projection of the conversations vouches for it. When a conversation is removed,
 * the ids from all projections are collected and the store deletes what neither they, the drafts
 * nor the unsent uploads name.
 */
import path from 'node:path'
import { ATTACHMENTS_PATH, IMAGE_LIMITS, type Sentence } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { ContentPart, SessionEvent, SessionProjection } from '@kestrove-ai/kvr-session'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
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
  const home = resolveKvrHome()
  // What pages keep, the drafts of earlier starts among it.
  const store = new AttachmentStore(path.join(home, 'attachments'), path.join(home, 'page-storage.json'))
  ctx.provide('attachments', store)
  ctx.on('session/event', (_session, event) => {
    // Without this, an image uploaded by this process would count as unsent until the process
    // ends, and would survive the deletion of its last conversation.
    for (const id of imagesOf(event)) store.markSent(id)
  })
  ctx.inject(['sessionProjections', 'sessionPersistence'], (scope) => {
    const { sessionProjections, sessionPersistence } = scope
    scope.effect(() => sessionProjections.register(shownImages), 'attachments: images of each session')
    const findUsed = async () => {
      const shown = await sessionProjections.collect(shownImages)
      // One conversation that can't be read may show any image, so an incomplete collection gives
      // undefined and `removeUnused` deletes nothing.
      return sessionPersistence.isWhole ? new Set([...shown.values()].flat()) : undefined
    }
    // What a deleted conversation showed goes with it, unless another one shows it too.
    scope.on('api-session/removed', () => store.removeUnused(findUsed))
  })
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

const shownImages: SessionProjection<string[]> = {
  name: 'attachmentIds',
  version: 1,
  isInternal: true,
  schema: z.array(z.string()),
  initial: () => [],
  // Returns the same array when an event brings no new id, and otherwise a new one; the former
  // state is not changed. With `['a']`, an event showing `a` and `b` gives `['a', 'b']`.
  follow(ids, event) {
    const added = imagesOf(event).filter((id) => !ids.includes(id))
    return added.length ? [...ids, ...added] : ids
  },
}

function imagesOf(event: SessionEvent): string[] {
  return contentOf(event).flatMap((part) => (part.type === 'image' ? part.attachment.attachmentId : []))
}

/**
 * An event kind that carries images must be listed here: both `markSent` and the projection depend
 * on it, and an image known only from an unlisted kind could be removed while still shown.
 */
function contentOf({ type, data }: SessionEvent): ContentPart[] {
  switch (type) {
    case 'inbox/inserted':
      return data.message.content
    case 'user/message':
      return data.content
    case 'tool/result':
      return data.result.content
    default:
      return []
  }
}

/** The images that a session's log speaks of. */
export function attachmentIdsIn(lines: Iterable<string>): Set<string> {
  const ids = new Set<string>()
  // Searches the raw line without parsing it, so it relies on JSON written without spaces around
  // the colon. One line can yield several ids.
  for (const line of lines) for (const [, id] of line.matchAll(/"attachmentId":"([0-9a-f-]{36})"/g)) ids.add(id!)
  return ids
}

/**
 * Errors thrown by the store, such as an image too large or a malformed id, become a 400 with
 * their message; a well-formed id without an image gives 404.
 */
async function answer(store: AttachmentStore, request: Request): Promise<Response> {
  const { searchParams } = new URL(request.url)
  try {
    if (request.method === 'POST') {
      const data = new Uint8Array(await request.arrayBuffer())
      return Response.json(await store.saveImage({ data, name: searchParams.get('name') ?? undefined }))
    }
    const id = searchParams.get('id') ?? ''
    const image = await store.find(id)
    // The record is read first because it is written last and holds the media type for the
    // response; without it, the bytes are not read at all.
    const data = image && (await store.read(id))
    if (!data) return Response.json({ message: 'This image no longer exists.' satisfies Sentence }, { status: 404 })
    // In the browser's own store it would outlive its conversation.
    const headers = { 'content-type': image.mediaType, 'cache-control': 'no-store' }
    return new Response(new Uint8Array(data), { headers })
  } catch (error) {
    return Response.json({ message: (error as Error).message }, { status: 400 })
  }
}
