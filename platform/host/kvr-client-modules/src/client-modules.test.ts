import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import type { Loader, LoaderEntry } from '@kestrove-ai/ravlin-plugin-loader'
import { expect, onTestFinished, test } from 'vitest'
import { ClientModules } from './client-modules.ts'

test('the graph and the index page follow the enabled rows that have a page module', async () => {
  const dir = mkdtempSync(path.join(tmpdir(), 'kvr-modules-'))
  const root = new Context()
  // The server is disposed of before the folder that it serves from is removed.
  onTestFinished(async () => {
    await root.fiber.dispose()
    rmSync(dir, { recursive: true })
  })
  // Only client.js is written. The file of the row 'late' stays missing, which the 404 further
  // down depends on.
  writeFileSync(path.join(dir, 'client.js'), 'ui()')
  const row = (id: string, disabled: boolean, file: string, kvr?: object): LoaderEntry => {
    const manifest = { exports: { './client': { default: file } }, kvr }
    return { id, options: { id }, disabled, package: { name: `@a/${id}`, dir, manifestPath: '', manifest } }
  }
  const ui = row('ui', false, './client.js', { client: { inject: ['@a/late'] } })
  const late = row('late', true, './never-built.js', { client: {} })
  // One of these four rows counts: 'late' is disabled, 'host' has no `kvr` part in its manifest
  // and 'tool' has no package.
  const entries = [ui, late, row('host', false, './client.js'), { id: 'tool', options: {}, disabled: false }]
  root.provide('loader', { entries } as Partial<Loader> as Loader)
  await root.plugin(WebServer)
  await root.plugin(ClientModules)
  const { clientModules, webServer } = root

  const [module] = clientModules.graph().modules
  expect(clientModules.graph()).toEqual({
    modules: [{ name: '@a/ui', row: 'ui', url: expect.stringMatching(/\/client\.js$/), inject: ['@a/late'] }],
  })
  expect(await (await fetch(webServer.origin + module!.url)).text()).toBe('ui()')
  const index = await (await fetch(webServer.origin)).text()
  expect(index).toContain(`window["__KVR_CLIENT_GRAPH__"]=${JSON.stringify(clientModules.graph())}`)
  const [, scripts] = /data-kvr-modules src="(.+?)"/.exec(index)!
  expect(await (await fetch(webServer.origin + scripts)).text()).toContain('ui()')

  const changes: string[][] = []
  const stop = clientModules.onGraphChanged(() => changes.push(clientModules.graph().modules.map(({ row }) => row)))
  // Nothing has changed yet, so this must not reach the listener; `changes` would otherwise begin
  // with ['ui'].
  root.emit('loader/changed')
  late.disabled = false
  root.emit('loader/changed')
  ui.disabled = true
  root.emit('loader/changed')
  expect(changes).toEqual([['ui', 'late'], ['late']])
  // The page is sent for the missing script all the same, and can say that it did not load.
  expect((await fetch(webServer.origin + clientModules.graph().modules[0]!.url)).status).toBe(404)
  // Disabling 'late' now empties the graph, yet the count stays at two because the listener is
  // gone.
  stop()
  late.disabled = true
  root.emit('loader/changed')
  expect(changes).toHaveLength(2)
})
