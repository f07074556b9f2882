/*
 * Checks attachments at three levels: reading a size from the first bytes of an image, the store's
 * removal of unused files, and the whole path through a scripted host. The last test is one long
 * story whose order matters: uploads create the folder that later lines write into, a message and
 * a fork then refer to one image, and deleting both conversations in turn shows which files stay.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scriptedHome, startHost } from '../../kvr-agent/src/scripted-host.ts'
import { AttachmentStore } from './attachment-store.ts'
import { imageFormat } from './image-format.ts'

const webp = (chunk: string) => `RIFF\0\0\0\0WEBP${chunk}`

type Route = Parameters<Context['connection']['fetch']['register']>[0]

/** The beginnings of images of 300 × 5 pixels. */
const IMAGES = [
  ['image/png', '\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\x01\x2c\0\0\0\x05'],
  ['image/gif', 'GIF89a\x2c\x01\x05\0'],
  ['image/jpeg', '\xff\xd8\xff\xe0\0\x05abc\xff\xff\xc0\0\x11\x08\0\x05\x01\x2c'],
  ['image/webp', webp('VP8 \x32\0\0\0\xd0\x03\0\x9d\x01\x2a\x2c\x01\x05\0')],
  ['image/webp', webp('VP8L\x21\0\0\0\x2f\x2b\x01\x01\x10')],
  ['image/webp', webp('VP8X\x0a\0\0\0\x20\0\0\0\x2b\x01\0\x04\0\0')],
] as const

test.each(IMAGES)('%s tells its size', (mediaType, text) => {
  // Latin-1 turns each character into one byte, so `\x89` stays a single byte. Every sample ends
  // with the last byte its size needs; one byte less makes the read run past the end, which
  // `imageFormat` answers with undefined instead of a wrong size.
  const bytes = Buffer.from(text, 'latin1')
  expect(imageFormat(bytes)).toEqual({ mediaType, width: 300, height: 5 })
  expect(imageFormat(bytes.subarray(0, -1))).toBeUndefined()
})

test('no image goes while a conversation that may show it can’t be read', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'attachments-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const store = new AttachmentStore(folder, path.join(folder, 'none'))
  writeFileSync(path.join(folder, '0a0a0a0a-1111-4222-8333-444444444444'), 'bytes')
  // Undefined means that the conversations are not all known, so even a file that nothing names
  // stays. The empty set below says that they are known and show nothing, and then the file goes.
  await store.removeUnused(async () => undefined)
  expect(readdirSync(folder)).toHaveLength(1)
  await store.removeUnused(async () => new Set())
  expect(readdirSync(folder)).toEqual([])
})

test('an image is sent with a message, and goes with the last conversation that shows it', async () => {
  const { home, endpoint } = await scriptedHome({ text: ['A cat.'] })
  const { root, remote } = await startHost()
  const routes: Route[] = []
  // Catches the route as the plugin registers it, so that requests go straight to its `fetch`
  // without a listening server.
  const register = (route: Route) => {
    routes.push(route)
    return () => undefined
  }
  root.provide('connection', { fetch: { register } } as never)
  await vi.waitFor(() => expect(remote('sessions')).toBeDefined())
  const ask = (query: string, body?: string) => {
    const init = body === undefined ? {} : { method: 'POST', body: Buffer.from(body, 'latin1') }
    return routes[0]!.fetch(new Request(`http://127.0.0.1/api/attachments?${query}`, init))
  }
  const image = await (await ask('name=cat.png', IMAGES[0][1])).json()
  const draft = await (await ask('', IMAGES[1][1])).json()
  // Another one was written down before the last restart, of which this process knows nothing.
  const earlier = { attachmentId: '0a0a0a0a-1111-4222-8333-444444444444' }
  // Only the bytes, without a JSON record. This id is not among the store's unsent ones, so
  // nothing but the draft text below can keep the file.
  writeFileSync(path.join(home, 'kvr', 'attachments', earlier.attachmentId), 'bytes')
  // JSON within JSON, so the inner quotes are escaped. The store still finds the id, because it
  // searches the raw text for the id's pattern and does not parse it.
  const drafts = JSON.stringify({ 'kvr.drafts': [1, JSON.stringify({ a: { attachments: [earlier] } })] })
  writeFileSync(path.join(home, 'kvr', 'page-storage.json'), drafts)
  expect(image).toMatchObject({ mediaType: 'image/png', bytes: 24, width: 300, height: 5, name: 'cat.png' })
  const shown = await ask(`id=${image.attachmentId}`)
  expect(shown.headers.get('content-type')).toBe('image/png')
  expect(Buffer.from(await shown.arrayBuffer()).toString('latin1')).toBe(IMAGES[0][1])
  // Text without a known signature fails in `saveImage`; an id with a path in it fails the id
  // pattern before a file is read. Both throw, which gives 400, not the 404 of an image that is
  // gone.
  for (const [query, body, status] of [
    ['', '<svg>', 400],
    ['id=../credentials', undefined, 400],
  ] as const) {
    expect((await ask(query, body)).status).toBe(status)
  }

  const sessions = remote('sessions')
  const id = await sessions.call('create', {})
  await sessions.call('prompt', id, { text: '', attachmentIds: [image.attachmentId] })
  await root.agents.get(id)!.whenIdle()
  expect(endpoint.requests[0]!.body.messages[1].content).toMatchObject([{ type: 'image_url' }])
  const fork = await sessions.call('fork', { sessionId: id })

  // Bytes and record share a name up to `.json`, so both fold into one id.
  const kept = () => new Set(readdirSync(path.join(home, 'kvr', 'attachments')).map((name) => path.parse(name).name))
  // The fork shows the same image, so it outlives the first conversation and goes only with the
  // second. The draft stays as unsent, the earlier one through the stored draft text.
  for (const [removed, left] of [
    [id, [image, draft, earlier]],
    [fork, [draft, earlier]],
  ] as const) {
    await root.sessionController.deleteSession(removed, async () => {
      await root.sessionPersistence.deleteSession(removed)
      root.emit('api-session/removed', removed)
    })
    // The event starts the removal, but nothing here awaits it, hence the polling.
    await vi.waitFor(() => expect(kept()).toEqual(new Set(left.map(({ attachmentId }) => attachmentId))))
  }
  await expect(sessions.call('prompt', id, { text: 'And?', attachmentIds: [image.attachmentId] })).rejects.toThrow(
    'An image is no longer there',
  )
})
