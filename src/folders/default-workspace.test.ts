/*
 * Checks how a default workspace comes into being, at a start and on request of the page. The
 * first test calls the function directly with a registry in memory and real folders; the second
 * sends HTTP requests to a running server with the route applied. Both replace the directory check
 * to force refusals, races and delays.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { HostConnection } from '@kestrove-ai/kvr-connection'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testFolder } from '../common/test-folder.ts'
import { applyDefaultWorkspaceRoute, DEFAULT_WORKSPACE_PATH, ensureDefaultWorkspace } from './default-workspace.ts'

/** A registry of the host, as far as it matters here. */
function registry(...paths: string[]) {
  const items = paths.map((folder) => ({ path: folder }))
  // Adds to the list that list() reads, so a workspace made during a call is seen at once. As a
  // mock it can also be told to fail.
  const create = vi.fn(async (folder: string, title?: string) => {
    const item = { path: folder, title }
    items.push(item)
    return item
  })
  return { list: () => items, create } as any
}

const refuse = async () => false
const allow = async () => true

test('a user without a workspace gets one; a refusal, a full disk and another that was faster stop no start', async () => {
  const home = testFolder({ file: '' })
  const folder = path.join(home, 'workspaces', 'default')
  const reportError = vi.fn()

  const refused = registry()
  await ensureDefaultWorkspace(refused, { home, validateDirectory: refuse, reportError })
  const faster = registry()
  // Registers another workspace while the check is still being awaited, then allows the folder.
  // The count of 1 below shows that no second one is added.
  const addOther = async () => Boolean(await faster.create('/other'))
  await ensureDefaultWorkspace(faster, { home, validateDirectory: addOther, reportError })
  expect([refused.list(), faster.list().length, existsSync(folder)]).toEqual([[], 1, false])

  const empty = registry()
  // The second round finds the workspace of the first, so the list still has one entry.
  for (let start = 0; start < 2; start += 1)
    await ensureDefaultWorkspace(empty, { home, validateDirectory: allow, reportError })
  expect([empty.list(), existsSync(folder)]).toEqual([[{ path: folder, title: '默认工作区' }], true])

  expect(reportError).not.toHaveBeenCalled()
  // Here home is a regular file, so no folder can be made below it. The call still resolves, and
  // the error goes to reportError.
  await ensureDefaultWorkspace(registry(), { home: path.join(home, 'file'), validateDirectory: allow, reportError })
  expect(reportError).toHaveBeenCalledOnce()
})

test('the page has it brought back, once for everybody who asks at the same time', async () => {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(WebServer)
  await ctx.plugin(HostConnection)
  // Starts with another workspace, which does not keep the route from adding the default one.
  const workspaces = registry('/other')
  ctx.provide('workspaceRegistry', workspaces)
  const home = testFolder()
  const validateDirectory = vi.fn(allow)
  const reportError = vi.fn()
  applyDefaultWorkspaceRoute(ctx, { home, validateDirectory, reportError })

  const { origin } = ctx.webServer
  // Only the name and value before the first semicolon are sent back, not the cookie's attributes.
  const cookie = (await fetch(ctx.connection.authenticatedUrl(`${origin}/`))).headers.get('set-cookie')!.split(';')[0]!
  const ask = (headers: Record<string, string> = { cookie, origin }) =>
    fetch(`${origin}${DEFAULT_WORKSPACE_PATH}`, { method: 'POST', headers })
  expect((await ask({ origin })).status).toBe(403)

  // Keeps the first check pending, so that the two requests can overlap. Later checks fall back to
  // allow.
  const gate = Promise.withResolvers<boolean>()
  validateDirectory.mockReturnValueOnce(gate.promise)
  const asked = [ask(), ask()]
  await vi.waitFor(() => expect(validateDirectory).toHaveBeenCalled())
  gate.resolve(true)
  const folder = path.join(home, 'workspaces', 'default')
  for (const answer of await Promise.all(asked)) {
    expect([answer.headers.get('cache-control'), await answer.json()]).toEqual(['no-store', { path: folder }])
  }

  validateDirectory.mockResolvedValueOnce(false)
  expect((await ask()).status).toBe(409)
  // The folder is registered by now, yet create is called again and its failure answers 503.
  workspaces.create.mockRejectedValueOnce(new Error('disk full'))
  expect((await ask()).status).toBe(503)
  // One entry only: the refusal with 409 was not reported as an error.
  expect(reportError.mock.calls).toEqual([[new Error('disk full')]])
})
