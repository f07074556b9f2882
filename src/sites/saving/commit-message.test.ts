import { expect, test, vi } from 'vitest'
import type { Reply } from '../../../platform/host/kvr-llm/src/scripted-endpoint.ts'
import { posixTest } from '../../../tests/posix-test.ts'
import { testFolder } from '../../common/test-folder.ts'
import { createSiteSaveMessageGenerator, messageDiff } from './commit-message.ts'
import { bash, testSession } from './test-saving.ts'

const { signal } = new AbortController()

test('only what can be a message becomes one', async () => {
  const { host, endpoint, agent, cwd: root } = await testSession()
  const generate = createSiteSaveMessageGenerator(host)
  const invalid = '提交说明为空、过长或包含无效字符，保存已停止。'
  const cases: [Reply, string][] = [
    [{ reasoning: 'Well…', text: [' 更新首页\n\n', '\t要点 '] }, '更新首页\n\n\t要点'],
    [{ text: ['字'.repeat(1024)] }, '字'.repeat(1024)],
    [{ text: ['字'.repeat(1025)] }, invalid],
    [{ text: ['a\fb'] }, invalid],
    [{ text: [' \n'] }, invalid],
    [{ text: ['更新'], finish: 'length' }, '提交说明未完整生成，保存已停止，请重试。'],
    [{ text: ['更新'], ...bash('git push') }, '提交说明模型返回了工具调用，保存已停止。'],
  ]
  for (const [reply, expected] of cases) {
    endpoint.reply(reply)
    const answer = await generate(agent.id, { root, diff: '+a' }, signal).catch(({ message }) => message)
    expect(answer).toBe(expected)
  }
  expect(endpoint.requests.at(-1)!.body).not.toHaveProperty('tools')
  expect(agent.session.events).toEqual([])
})

posixTest('a message is only found while nothing else happens in the conversation', async () => {
  const { host, endpoint, agent, cwd: root } = await testSession()
  const generate = createSiteSaveMessageGenerator(host)
  const ask = (changes: { root?: string; diff?: string } = {}, id = agent.id) =>
    generate(id, { root, diff: '+a', ...changes }, signal)
  await expect(ask({ diff: ' \n' })).rejects.toThrow('没有完整变更内容，无法生成提交说明。')
  await expect(ask({}, 'other')).rejects.toThrow('站点会话尚未就绪，请稍后重试。')
  await expect(ask({ root: testFolder() })).rejects.toThrow('保存会话与当前站点不匹配，请重新打开站点后重试。')

  const during = async (change: () => unknown, expected: string) => {
    const rest = Promise.withResolvers<string>()
    endpoint.reply({ text: ['更', rest.promise] })
    const { length } = endpoint.requests
    const refused = expect(ask()).rejects.toThrow(expected)
    await vi.waitFor(() => expect(endpoint.requests).toHaveLength(length + 1))
    await change()
    rest.resolve('新')
    await refused
  }
  await during(async () => {
    const { agent: other } = await host.agents.create({ meta: { cwd: root } })
    await expect(ask({ root: `${root}/` }, other.id)).rejects.toThrow('站点已有提交说明正在生成')
    agent.model.choose({ provider: 'other', model: 'other' })
  }, '会话模型已变化，请重新保存。')
  agent.model.choose(null)
  const stdio = { stdin: 'ignore', stdout: { maxBytes: 10 }, stderr: { maxBytes: 10 } } as const
  const startJob = () => {
    const handle = host.subprocess.spawn({ argv: ['/bin/sleep', '60'], cwd: root, stdio, graceMs: 100 })
    host.jobs.adopt({ agent, title: 'server', handle })
  }
  await during(startJob, '站点会话已开始后台命令，提交说明生成已取消。')
  await expect(ask()).rejects.toThrow('站点会话还有后台命令正在执行，请等待完成后重试。')
})

test('of a long change the model reads the beginning and the end, in whole characters', () => {
  const most = 64 * 1024
  expect(messageDiff('a'.repeat(most))).toBe('a'.repeat(most))
  for (const shift of ['', 'a', 'ab']) {
    const excerpt = messageDiff(`${shift}${'字'.repeat(most)}${shift}`)
    expect(excerpt).toMatch(/^[ab]*字+\n\n\[改动较多，[^\]]+\]\n\n字+[ab]*$/)
    expect(Buffer.byteLength(excerpt)).toBeGreaterThan(most - 6)
    expect(Buffer.byteLength(excerpt)).toBeLessThanOrEqual(most)
  }
})
