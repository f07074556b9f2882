import type { ClientEntry, PageContext } from '@kestrove-ai/kvr-client'
import { messageOf } from '../../common/message-of.ts'

const EDITOR = 'kvr-plugin-astro-visual-editor'
const EVENT = 'kvr-desktop:recover-site-editor'
const MAX_REPORTED_MODULES = 12
const STATES = ['pending', 'loading', 'active', 'failed', 'disposed', 'unloading']

const NOT_ENABLED = '当前客户端未启用网站编辑器组件。请重启客户端；若仍无法进入，请复制诊断信息联系支持人员。'
const NOT_RECOVERED = '网站已启动，但编辑器组件自动恢复未成功。请重试；若仍失败，请复制诊断信息联系支持人员。'
const FAILED = '编辑器组件恢复失败。请重试；若仍失败，请复制诊断信息联系支持人员。'
const UNINSTALLED = '客户端组件已重新加载，请重新进入站点。'

/** What the page that opens a site asks with, as the detail of the event. */
interface RecoveryRequest {
  signal: AbortSignal
  onDiagnostic: (record: Diagnostic) => void
  onRecovered: () => void
  /** With a sentence for the user. */
  onFailed: (message: string) => void
}

type Diagnostic =
  | { stage: 'editor-module-state'; plugin: string; state: string; reason?: string }
  | { stage: 'editor-module-recovering'; plugin: string }
  | { stage: 'editor-module-recovery-failed'; plugin: string; reason: string }

/** Brings back the page's part of the site editor when it is missed, and says what was in its way. */
export function installSiteEditorRecovery(ctx: Pick<PageContext, 'loader' | 'modules' | 'get'>): () => void {
  const { loader, modules } = ctx
  const open = new Set<RecoveryRequest>()
  let installed = true
  let retry: Promise<void> | undefined

  const isLive = ({ signal }: RecoveryRequest) => installed && !signal.aborted
  const entryOf = (id: string) => loader.entries.find(({ options }) => options.name === id)

  async function recover(request: RecoveryRequest): Promise<void> {
    await inspect(request)
    if (!isLive(request)) return
    if (!modules.manifest.plugins.some(({ id }) => id === EDITOR) || entryOf(EDITOR)?.disabled)
      return request.onFailed(NOT_ENABLED)
    if (stateOf(entryOf(EDITOR)) !== 'active') {
      request.onDiagnostic({ stage: 'editor-module-recovering', plugin: EDITOR })
      retry ??= modules.entries.retry().finally(() => {
        retry = undefined
      })
      await retry
      await inspect(request)
    }
    if (!isLive(request)) return
    if (stateOf(entryOf(EDITOR)) === 'active') request.onRecovered()
    else request.onFailed(NOT_RECOVERED)
  }

  /** Reports the editor, and what it needs as far as that does not run. */
  async function inspect(request: RecoveryRequest): Promise<void> {
    const ids = new Set([EDITOR])
    // What is added on the way is walked too.
    for (const id of ids) {
      for (const needed of modules.manifest.modules.find((module) => module.id === id)?.inject ?? []) ids.add(needed)
    }
    const entries = new Map(loader.entries.map((entry) => [entry.options.name, entry]))
    let reported = 0
    for (const id of ids) {
      if (!isLive(request)) return
      const entry = entries.get(id)
      const state = stateOf(entry)
      if (id !== EDITOR && state === 'active') continue
      reported += 1
      if (reported > MAX_REPORTED_MODULES) return
      const reason = await reasonOf(id, entry)
      if (!isLive(request)) return
      request.onDiagnostic({ stage: 'editor-module-state', plugin: id, state, ...(reason && { reason }) })
    }
  }

  async function reasonOf(id: string, entry: ClientEntry | undefined): Promise<string | undefined> {
    const state = stateOf(entry)
    if (state === 'failed') {
      try {
        await entry!.fiber!.await()
      } catch (error) {
        return messageOf(error)
      }
    }
    if (state === 'pending') {
      const missing = entry!.fiber!.inject.filter((name) => ctx.get(name) === undefined)
      if (missing.length) return `Waiting for services: ${missing.join(', ')}`
    }
    return (
      modules.importError(id)?.message ?? modules.entries.state().failures.find((failure) => failure.id === id)?.message
    )
  }

  const listen = async (event: Event) => {
    const request = readRequest(event)
    if (!request) return
    open.add(request)
    try {
      await recover(request)
    } catch (error) {
      if (!isLive(request)) return
      request.onDiagnostic({ stage: 'editor-module-recovery-failed', plugin: EDITOR, reason: messageOf(error) })
      request.onFailed(FAILED)
    } finally {
      open.delete(request)
    }
  }
  window.addEventListener(EVENT, listen)
  return () => {
    installed = false
    window.removeEventListener(EVENT, listen)
    for (const request of open) if (!request.signal.aborted) request.onFailed(UNINSTALLED)
    open.clear()
  }
}

function stateOf(entry: ClientEntry | undefined): string {
  if (entry?.disabled) return 'disabled'
  if (!entry?.fiber) return 'missing'
  return STATES[entry.fiber.state] ?? 'unknown'
}

function readRequest(event: Event): RecoveryRequest | undefined {
  const detail = event instanceof CustomEvent ? (event.detail as Partial<RecoveryRequest> | null) : null
  if (!detail?.signal || detail.signal.aborted) return undefined
  const operations = [detail.onDiagnostic, detail.onRecovered, detail.onFailed]
  return operations.every((operation) => typeof operation === 'function') ? (detail as RecoveryRequest) : undefined
}
