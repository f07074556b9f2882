import { randomUUID } from 'node:crypto'
import { chmodSync, rmSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { said } from '../../../platform/host/kvr-agent/src/scripted-host.ts'
import { testFolder, writeFiles } from '../../common/test-folder.ts'
import { describeSaves } from './broken-off.ts'
import { bash, testSaving } from './test-saving.ts'

test('a save keeps every change in the cloud, with a message of the model', async () => {
  const { root, git, save, saves, ended, agent, endpoint, account, service } = await testSaving()
  const inCloud = () => git('rev-parse', '@{upstream}')
  const times = { startedAt: expect.any(Number), finishedAt: expect.any(Number) }
  const saved = { ...times, id: expect.any(String), root, state: 'saved', phase: 'done', dependenciesPending: false }
  const nothing = { ...saved, commitSha: inCloud(), unchanged: true, message: '已核实当前提交保存在云端。' }
  expect(await save()).toEqual(nothing)
  expect(endpoint.requests).toEqual([])

  // The second one is what a crash has left of a file.
  writeFiles(root, { 'index.html': 'mine\n', [`.a.html.1.${randomUUID()}.tmp`]: 'm' })
  const { id, state, phase } = await saves.start(root, agent.id)
  expect([state, phase]).toEqual(['running', 'checking'])
  await expect(saves.start(root, agent.id)).rejects.toThrow('此项目仍在保存，请等待完成或取消。')
  const news = { ...saved, id, unchanged: false, message: '已保存云端，发布后网站才会更新。' }
  expect(await ended()).toEqual({ ...news, commitSha: git('rev-parse', 'HEAD') })
  expect([inCloud(), git('status', '--short')]).toEqual([git('rev-parse', 'HEAD'), ''])
  // Git knows nobody on this computer.
  expect(git('log', '-1', '--format=%s by %an')).toBe('改动 by Velquarin Desktop')
  expect(git('ls-files')).not.toContain('.tmp')
  const { messages, tools } = endpoint.requests[0]!.body
  expect(messages.at(-1).content).toContain('+mine')
  expect(tools ?? []).toEqual([])

  const pending = vi.spyOn(service, 'dependenciesPending').mockRejectedValueOnce(new Error('damaged'))
  expect(await save()).toMatchObject({ state: 'saved', dependenciesPending: false })
  pending.mockResolvedValue(true)
  writeFiles(root, { 'index.html': 'other\n' })
  const changed = '已保存云端，发布后网站才会更新。 项目依赖已变化，请同步依赖并重新预览。'
  expect(await save()).toMatchObject({ dependenciesPending: true, message: changed })
  pending.mockResolvedValue(false)
  expect(await saves.inspect(root)).toMatchObject({ dependenciesPending: false, message: news.message })
  account.current = { accountId: 'li', tenantId: 'acme' }
  expect(await saves.inspect(root)).toBeUndefined()
  expect(() => saves.cancel(root, id)).toThrow('保存任务已变化，请重新检查。')
})

test('whoever stops a save finds everything as it was, or in a commit', async () => {
  const { root, git, saves, ended, agent, host, script, account } = await testSaving()
  const first = git('rev-parse', 'HEAD')
  const until = (phase: string) => vi.waitFor(async () => expect((await saves.inspect(root))?.phase).toBe(phase))
  const begin = async (phase: string) => {
    const { id } = await saves.start(root, agent.id)
    await until(phase)
    return id
  }
  writeFiles(root, { 'index.html': 'mine\n' })
  script.message = { text: ['改'], hang: true }
  const stopping = { message: '正在停止保存并等待 Git 退出；已有文件和提交会保留。', state: 'running' }
  expect(saves.cancel(root, await begin('describing'))).toMatchObject(stopping)
  expect(await ended()).toMatchObject({ state: 'cancelled', message: '保存已取消。' })

  await begin('describing')
  const { agent: other } = await host.agents.create({ meta: { cwd: `${root}/` } })
  script.agent.push(bash('true'))
  other.followup(said('Go.'))
  const busy = '此项目开始了其他任务，保存已停止；已有文件和提交会保留。'
  expect(await ended()).toMatchObject({ state: 'failed', message: busy })
  await other.whenIdle()

  await begin('describing')
  const { current } = account
  account.current = undefined
  expect(await saves.inspect(root)).toBeUndefined()
  account.current = current
  await vi.waitFor(() => saves.start(root, agent.id))
  await until('describing')
  await saves.dispose()
  const closed = { state: 'cancelled', message: '客户端正在关闭，保存已停止。' }
  expect(await saves.inspect(root)).toMatchObject(closed)
  await expect(saves.start(root, agent.id)).rejects.toThrow('保存服务已关闭，请重新打开项目。')
  expect([git('rev-parse', 'HEAD'), git('status', '--short')]).toEqual([first, '?? index.html'])
})

test('an agent that begins to work elsewhere is in the way of no save', async () => {
  const { root, saves, ended, agent, host, script } = await testSaving()
  const message = Promise.withResolvers<string>()
  script.message = { text: [message.promise] }
  script.agent.push({ hang: true })
  writeFiles(root, { 'index.html': 'mine\n' })
  await saves.start(root, agent.id)
  await vi.waitFor(async () => expect((await saves.inspect(root))?.phase).toBe('describing'))
  const { agent: other } = await host.agents.create({ meta: { cwd: testFolder() } })
  other.followup(said('Go.'))
  await vi.waitFor(() => expect(other.status).not.toBe('idle'))
  // Nor is the host, which closes conversations that nobody uses.
  expect(host.bail('session/in-use', agent.session)).toBe(true)
  message.resolve('改动')
  expect(await ended()).toMatchObject({ state: 'saved', unchanged: false })
})

test('a commit that did not reach the cloud is kept for the next save', async () => {
  const { root, git, save, saves, ended, agent } = await testSaving()
  writeFiles(root, { 'index.html': 'mine\n', '.git/hooks/pre-push': '#!/bin/sh\nexec sleep 60\n' })
  const hook = path.join(root, '.git/hooks/pre-push')
  chmodSync(hook, 0o700)
  const { id } = await saves.start(root, agent.id)
  await vi.waitFor(async () => expect((await saves.inspect(root))?.phase).toBe('pushing'))
  saves.cancel(root, id)
  const commitSha = git('rev-parse', 'HEAD')
  const message = '保存已取消。 本地提交已保留，云端结果尚未确认；重新保存会先核对已有提交。'
  expect(await ended()).toMatchObject({ state: 'cancelled', commitSha, message })
  rmSync(hook)
  expect(await save()).toMatchObject({ state: 'saved', commitSha, unchanged: false })
})

test('whoever was signed out on another device is asked to sign in, and hears nothing of a password', async () => {
  const { root, account, ownership, signOut, service } = await testSaving()
  signOut()
  // As the cloud's answer ends the sign-in here.
  vi.spyOn(ownership, 'currentCloudSites').mockImplementation(async () => {
    account.current = undefined
    throw new Error('unauthorized')
  })
  await expect(service.gitPull(root)).rejects.toThrow('账号或企业已切换')
  expect(account.current).toBeUndefined()
})

test('a save that is broken off asks before, and is told of afterwards, also after a restart', async () => {
  const { root, saves, ended, agent, script, account, service, restart } = await testSaving()
  const message = expect.stringMatching(/^上次保存在退出登录或关闭应用时中断/)
  const begin = async () => {
    const { id } = await saves.start(root, agent.id)
    await vi.waitFor(async () => expect((await saves.inspect(root))?.phase).toBe('describing'))
    return id
  }
  writeFiles(root, { 'index.html': 'mine\n' })
  script.message = { text: ['改'], hang: true }
  const id = await begin()
  expect(await describeSaves(service, 'en')).toEqual(['“my-site” is being saved to the cloud.'])
  const mei = account.current!
  account.current = undefined
  await vi.waitFor(async () => expect(await describeSaves(service, 'zh')).toEqual([]))
  expect(await saves.inspect(root)).toBeUndefined()
  account.current = { ...mei, accountId: 'li' }
  expect(await saves.inspect(root)).toBeUndefined()
  account.current = { ...mei }
  expect(await saves.inspect(root)).toMatchObject({ id, state: 'cancelled', message })

  // Stopped by its user, who knows.
  saves.cancel(root, await begin())
  await ended()
  expect(await restart().inspect(root)).toBeUndefined()
  await begin()
  await saves.dispose()
  const later = restart()
  expect(await later.inspect(root)).toMatchObject({ state: 'cancelled', message })
  script.message = { text: ['改动'] }
  await later.start(root, agent.id)
  await vi.waitFor(async () => expect(await later.inspect(root)).toMatchObject({ state: 'saved' }))
  expect(await restart().inspect(root)).toBeUndefined()
})
