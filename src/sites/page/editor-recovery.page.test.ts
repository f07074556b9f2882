import type { PageContext } from '@kestrove-ai/kvr-client'
import { afterEach, expect, test, vi } from 'vitest'
import { installSiteEditorRecovery } from './editor-recovery.ts'

const EDITOR = 'kvr-plugin-astro-visual-editor'
let uninstall: () => void
afterEach(() => uninstall())

interface Module {
  state?: number
  inject?: string[]
  services?: string[]
  disabled?: boolean
}

/** A page with these modules; `retry` may change them. */
function page(modules: Record<string, Module>, retry: () => unknown = () => undefined) {
  const retries = vi.fn(async () => void (await retry()))
  const entryOf = ([name, { state, services = [], disabled = false }]: [string, Module]) => ({
    options: { name },
    disabled,
    ...(state !== undefined && {
      fiber: {
        state,
        inject: services,
        await: async () => {
          if (state === 3) throw new Error(`${name} broke`)
        },
      },
    }),
  })
  uninstall = installSiteEditorRecovery({
    loader: {
      get entries() {
        return Object.entries(modules).map(entryOf)
      },
    },
    modules: {
      get manifest() {
        const rows = Object.entries(modules).map(([id, { inject = [] }]) => ({ id, inject }))
        return { plugins: rows, modules: rows }
      },
      importError: () => undefined,
      entries: { state: () => ({ failures: [{ id: 'c', message: 'c was not found' }] }), retry: retries },
    },
    get: (name: string) => (name === 'there' ? {} : undefined),
  } as unknown as PageContext)
  return retries
}

function enterSite() {
  const heard: unknown[] = []
  const controller = new AbortController()
  const detail = {
    signal: controller.signal,
    onDiagnostic: (record: object) => heard.push(Object.values(record).join(' | ')),
    onRecovered: () => heard.push('recovered'),
    onFailed: (message: string) => heard.push(message),
  }
  const ask = (changes = {}) =>
    window.dispatchEvent(new CustomEvent('kvr-desktop:recover-site-editor', { detail: { ...detail, ...changes } }))
  return { heard, ask, abort: () => controller.abort() }
}

test('an editor that runs is there at once; what it needs and does not have is named', async () => {
  const retries = page({
    [EDITOR]: { state: 2, inject: ['a', 'b', 'c', 'd'] },
    a: { state: 2, inject: ['e'] },
    b: { state: 0, services: ['there', 'layout', 'remote'] },
    c: {},
    d: { disabled: true },
    e: { state: 3 },
  })
  const { heard, ask } = enterSite()
  ask()
  await vi.waitFor(() => expect(heard).toContain('recovered'))
  expect(heard).toEqual([
    `editor-module-state | ${EDITOR} | active`,
    'editor-module-state | b | pending | Waiting for services: layout, remote',
    'editor-module-state | c | missing | c was not found',
    'editor-module-state | d | disabled',
    'editor-module-state | e | failed | e broke',
    'recovered',
  ])
  expect(retries).not.toHaveBeenCalled()
})

test('a failed editor is loaded again, once for all who ask; who gave up hears nothing more', async () => {
  const modules: Record<string, Module> = { [EDITOR]: { state: 3 } }
  const loaded = Promise.withResolvers<void>()
  const retries = page(modules, () => loaded.promise)
  const sites = [enterSite(), enterSite(), enterSite()]
  for (const { ask } of sites) ask()
  await vi.waitFor(() => expect(sites.map(({ heard }) => heard.length)).toEqual([2, 2, 2]))
  sites[2]!.abort()
  modules[EDITOR] = { state: 2 }
  loaded.resolve()
  await vi.waitFor(() => expect(sites[1]!.heard).toContain('recovered'))
  expect(sites[0]!.heard).toEqual([
    `editor-module-state | ${EDITOR} | failed | ${EDITOR} broke`,
    `editor-module-recovering | ${EDITOR}`,
    `editor-module-state | ${EDITOR} | active`,
    'recovered',
  ])
  expect(sites[2]!.heard).toHaveLength(2)
  expect(retries).toHaveBeenCalledOnce()
})

test.each<[string, Record<string, Module>, () => unknown, RegExp]>([
  ['not among the plugins', {}, () => undefined, /^当前客户端未启用网站编辑器组件/],
  ['switched off', { [EDITOR]: { disabled: true } }, () => undefined, /^当前客户端未启用网站编辑器组件/],
  ['broken for good', { [EDITOR]: { state: 3 } }, () => undefined, /^网站已启动，但编辑器组件自动恢复未成功/],
  ['broken beyond a retry', { [EDITOR]: { state: 3 } }, () => Promise.reject(new Error('no')), /^编辑器组件恢复失败/],
  ['reloaded meanwhile', { [EDITOR]: { state: 3 } }, () => uninstall(), /^客户端组件已重新加载，请重新进入站点。$/],
])('the user is told of an editor that is %s', async (_, modules, retry, message) => {
  page(modules, retry)
  const { heard, ask } = enterSite()
  ask({ onFailed: undefined })
  ask({ signal: AbortSignal.abort() })
  ask()
  await vi.waitFor(() => expect(heard.at(-1)).toMatch(message))
  expect(heard.filter((text) => message.test(String(text)))).toHaveLength(1)
})
