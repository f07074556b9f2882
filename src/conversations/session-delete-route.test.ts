import { expect, test } from 'vitest'
import { hostWithPage, said } from '../common/test-page.ts'
import { handleDesktopSessionDeleteRequest } from './session-delete-route.ts'

test('the user hears what he can do something about, and nothing of the rest', async () => {
  const failures: Record<string, Error> = {
    busy: new Error('会话正在运行，请先停止任务，再永久删除。'),
    elsewhere: Object.assign(new Error('owned'), { name: 'SessionAlreadyOwnedError' }),
    broken: new Error('EIO: /home/somebody'),
  }
  const [removed, reported]: [string[], unknown[]] = [[], []]
  const send = await hostWithPage({
    '/delete': (...asked) =>
      handleDesktopSessionDeleteRequest(
        ...asked,
        async (id) => {
          removed.push(id)
          if (failures[id]) throw failures[id]
        },
        (cause) => reported.push(cause),
      ),
  })
  // The 129 characters are one more than an id may have. The text for "busy" must equal an entry
  // of the route's conflict list, or the answer would be 500.
  const answers: [unknown, number, unknown][] = [
    [{ sessionId: 'fine' }, 200, { deleted: true }],
    [{ sessionId: 'busy' }, 409, { error: failures.busy!.message }],
    [{ sessionId: 'elsewhere' }, 409, { error: '会话被其他进程占用，请关闭使用该会话的窗口后重试。' }],
    [{ sessionId: 'broken' }, 500, { error: '删除未完成，请重试。' }],
    ...[{ sessionId: 'a/b' }, { sessionId: 'x'.repeat(129) }, { sessionId: 'a', more: 1 }, ['a'], null].map(
      (body): [unknown, number, unknown] => [body, 400, { error: 'invalid session id' }],
    ),
  ]
  for (const [body, ...answer] of answers)
    expect(await said(send('/delete', 'POST', body)), String(body)).toEqual(answer)
  // The five malformed bodies are missing here, so they were refused before the removal was
  // called.
  expect(removed).toEqual(['fine', 'busy', 'elsewhere', 'broken'])
  expect(reported).toEqual([failures.broken])
})
