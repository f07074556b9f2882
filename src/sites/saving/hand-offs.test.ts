import { expect, test, vi } from 'vitest'
import { SiteOwnership } from '../sign-in.ts'
import { SiteHandOffs } from './hand-offs.ts'

test('a request reaches its agent once, however often it is made', async () => {
  let account = 'mei'
  const session = () => {
    const accountId = account
    return { accountId, tenantId: 'acme', isCurrent: () => account === accountId }
  }
  const send = vi.fn(async () => undefined)
  const prompter = {
    send,
    isAtRest: () => true,
    isSiteSavePending: () => false,
    assertSiteSaveCurrent: () => undefined,
  }
  const handOffs = new SiteHandOffs(new SiteOwnership(session, async () => []), prompter)
  const ask = (prompt: string, id?: string) => handOffs.queue('/site', 'session', prompt, id)

  send.mockRejectedValueOnce(new Error('not ready'))
  await expect(ask('repair', '1')).rejects.toThrow('not ready')
  await Promise.all([ask('repair', '1'), ask('repair', '1')])
  await ask('repair', '1')
  expect(send).toHaveBeenCalledTimes(2)
  await expect(ask('other', '1')).rejects.toThrow('AI 处理请求与原项目或错误不一致，请重新发起处理。')
  await Promise.all([ask('repair'), ask('repair')])
  expect(send).toHaveBeenCalledTimes(4)

  for (let id = 2; id <= 2048; id += 1) await ask('repair', String(id))
  await expect(ask('repair', 'more')).rejects.toThrow('AI 处理请求记录已满，请重新启动应用后再试。')
  account = 'li'
  await expect(ask('repair', '1')).rejects.toThrow('账号或企业已切换')
  await ask('repair', 'more')
})
