import type { PageContext } from '@kestrove-ai/kvr-client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import { createSlotRegistry } from '../../kvr-client/src/slot-registry.ts'
import * as inputTrigger from '../../kvr-client-ui-input-trigger/src/client.tsx'
import * as conversation from './client.tsx'

test('others read and fill the composer of an open conversation, shown or not, and see its turns', async () => {
  const ctx = new Context('page') as unknown as PageContext
  onTestFinished(() => void ctx.fiber.dispose())
  const session = createSnapshotStore({ events: [], queued: [], requests: [], phase: 'ready', running: false })
  const scope = ctx.isolate('session a')
  const bindings: Record<string, object> = { a: { sessionId: 'a', session, scope } }
  const services = {
    slots: createSlotRegistry({}),
    locale: { register: () => () => undefined },
    sessions: {
      list: createSnapshotStore({ phase: 'ready', ids: ['b', 'a'], byId: {} }),
      binding: (id: string) => bindings[id],
    },
    workspaces: { list: createSnapshotStore({ items: [] }) },
    connection: { state: createSnapshotStore('connected') },
  }
  for (const [name, service] of Object.entries(services)) ctx.provide(name, service)
  inputTrigger.apply(ctx)
  conversation.apply(ctx)

  const input = ctx.conversation.input(scope)!
  expect(ctx.conversation.input(scope)).toBe(input)
  expect(ctx.conversation.input(ctx.isolate('another'))).toBeUndefined()

  // A plugin may ask the conversation itself, whose composer nobody has shown yet.
  const reference = { source: 'reference', ref: '@a.txt', label: 'a.txt', clipboardText: '@a.txt' }
  const span = { start: 0, end: 0, draftRev: 0 }
  expect(scope.bail('slash/input-insert-reference', { span, reference })).toBe(true)
  expect(scope.bail('slash/input-insert-reference', { span, reference })).toBe(false)
  expect(input.state.getSnapshot()).toMatchObject({
    phase: 'editing',
    draft: '@a.txt ',
    occurrences: [{ source: 'reference', ref: '@a.txt', length: 6 }],
    claim: null,
    attachmentIds: [],
  })
  expect(ctx.conversation.resolveDraftAttachments(['none'])).toEqual([])
  expect(ctx.conversation.fileUploads.getSnapshot().size).toBe(0)
  expect(ctx.uiConversation.binding('a')!.chat.getSnapshot()).toMatchObject({ order: [] })
  expect(ctx.uiConversation.binding('b')).toBeUndefined()
  expect(ctx.fileDrag.read(new DataTransfer())).toBeUndefined()
})
