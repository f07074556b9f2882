import { Context } from '@kestrove-ai/ravlin'
import { expect, test } from 'vitest'
import type { DesktopLocale } from '../common/native-texts.ts'
import * as terminal from './terminal.ts'

type Item = Parameters<terminal.TerminalRuntime['registerTrayItem']>[0]

test('the menu command opens the terminal, follows the language and goes with the host', async () => {
  const items = new Set<Item>()
  let opened = 0
  const runtime = {
    platform: 'darwin',
    locale: 'en' as DesktopLocale,
    registerTrayItem: (item: Item) => {
      items.add(item)
      return { dispose: () => items.delete(item) }
    },
    openTerminal: () => {
      opened += 1
    },
  }
  const host = new Context()
  host.logger.exporter({ export() {} })
  host.provide('desktopRuntime', runtime as never)
  const fiber = await host.plugin(terminal)
  const [item] = items
  expect(item).toMatchObject({ group: 'tools', order: 10 })
  expect(item!.label()).toBe('Open KVR Terminal')
  runtime.locale = 'zh'
  expect(item!.label()).toBe('打开 KVR 终端')
  item!.invoke!()
  expect(opened).toBe(1)
  await fiber.dispose()
  expect(items.size).toBe(0)

  runtime.platform = 'linux'
  await expect(host.plugin(terminal)).rejects.toThrow(
    'kvr-plugin-desktop: the packaged terminal is supported on macOS and Windows',
  )
})
