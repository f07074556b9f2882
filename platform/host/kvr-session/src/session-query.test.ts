import type { Context, Live } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import { SessionQuery } from './session-query.ts'

test.each([
  ['needle', 'A needle at once', 'A needle at once'],
  [
    'NEEDLE',
    `${'much before '.repeat(20)}the **needle** in\n\n## a [stack](https://a.example/x)`,
    '…before the needle in a stack',
  ],
  ['needle', `${'无'.repeat(50)}needle`, '…needle'],
  ['熏蒸 保温杯', '保温杯的包装要求：木箱必须熏蒸', '保温杯的包装要求：木箱必须熏蒸'],
  ['fob　price', 'The ＰＲＩＣＥ is ＦＯＢ Ningbo', 'The ＰＲＩＣＥ is ＦＯＢ Ningbo'],
])('an excerpt has %j in sight, and reads as what was said', async (query, text, snippet) => {
  const event = { type: 'user/message', data: { content: [{ type: 'text', text }] } }
  const host = {
    sessions: { list: async () => [{ header: { id: 'a' } }] },
    sessionPersistence: { read: async () => Buffer.from(JSON.stringify(event)) },
  }
  const search = new SessionQuery(host as unknown as Context, { get: () => true } as Live<boolean>)
  expect(await search.search(query)).toEqual({ items: [{ sessionId: 'a', snippet }], hasMore: false })
  expect(await search.search(`${query} other`)).toEqual({ items: [], hasMore: false })
})
