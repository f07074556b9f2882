import { type IndexRow, WebServer } from '@kestrove-ai/kvr-webserver'
import { Context } from '@kestrove-ai/ravlin'
import { expect, onTestFinished, test } from 'vitest'
import * as plugin from './index.ts'

test('the page is told of the pages that the host can serve, and of nothing when there are none', async () => {
  const root = new Context()
  onTestFinished(() => root.fiber.dispose())
  await root.plugin(WebServer)
  await root.plugin(plugin)
  const told = () => {
    const rows: IndexRow[] = []
    root.emit('webserver/index-inject', rows)
    return rows
  }
  expect(told()).toEqual([])
  root.webServer.register({ kind: 'exact', path: '/desktop/automations', handler: () => undefined })
  root.provide('desktopBotTemplateMarket', {} as never)
  expect(told()).toEqual([{ kind: 'global', name: '__VELQUARIN_PAGES__', value: ['tasks', 'bots'] }])
})
