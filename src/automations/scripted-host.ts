import { mkdirSync } from 'node:fs'
import path from 'node:path'
import * as agents from '@kestrove-ai/kvr-agent'
import type { LlmChunk, LlmGuard, LlmRequest } from '@kestrove-ai/kvr-llm'
import * as sessions from '@kestrove-ai/kvr-session'
import * as persistence from '@kestrove-ai/kvr-session-persistence-jsonl'
import * as tools from '@kestrove-ai/kvr-tools'
import * as workspaces from '@kestrove-ai/kvr-workspace'
import type { Plugin } from '@kestrove-ai/ravlin'
import { Context } from '@kestrove-ai/ravlin'
import { DesktopAutomationService } from './automations.ts'
import type { AutomationDraft, DesktopAutomationSettings } from './schedule.ts'
import { createAutomationTargets } from './service.ts'

/** What the model says to a request; a call of a tool has a name. */
export type ScriptedModel = (request: LlmRequest) => Promise<string | { name: string; input: object }>

export interface StoredAutomations {
  automations: DesktopAutomationSettings
}

/** Where a host keeps its settings. */
export interface TestSettings {
  /**
   * Gives the task settings bare, whereas `update` hands its callback the same settings wrapped
   * under `automations`.
   */
  get(): DesktopAutomationSettings
  update(ns: string, change: (stored: StoredAutomations) => StoredAutomations): Promise<void>
}

/**
 * For tests, also in processes of their own: a host in the folder that `KVR_HOME` names, with real agents whose model
 * is scripted, and the service for tasks in it. It doesn't schedule yet.
 */
export async function startScriptedHost(
  folder: string,
  settings: TestSettings,
  model: ScriptedModel,
  prepare: (ctx: Context) => unknown = () => undefined,
) {
  const ctx = new Context()
  const warnings: string[] = []
  // Keeps every message that isn't of type debug, so the list can hold more than warnings.
  ctx.logger.exporter({ export: ({ type, content }) => void (type !== 'debug' && warnings.push(content.join(' '))) })
  const requests: LlmRequest[] = []
  const offered = { id: 'm', name: 'M', inputModalities: ['text'], reasoningEfforts: [] }
  const guards = new Set<LlmGuard>()
  ctx.provide('agentPresets', { mount: async () => undefined, resolve: () => undefined } as never)
  ctx.provide('agentDefaultModel', { current: () => MODEL, require: () => MODEL })
  ctx.provide('llm', {
    providers: () => [{ id: 'p', name: 'P', models: async () => [offered] }],
    // Whatever model is asked for, the answer is this one, whose id matches `MODEL`.
    resolveModel: async () => offered,
    guard(guard: LlmGuard) {
      guards.add(guard)
      return () => guards.delete(guard)
    },
    async *stream(request: LlmRequest): AsyncIterable<LlmChunk> {
      // Guards run one after another before the request is recorded, so one that throws keeps it
      // from both `requests` and the script.
      for (const guard of guards) await guard(request)
      requests.push(request)
      const answer = await model(request)
      const isText = typeof answer === 'string'
      // An empty text yields no block, just the finish with `stop`. An object becomes a tool call
      // whose input is sent as JSON in a single delta.
      if (answer) {
        yield isText
          ? { type: 'block-start', index: 0, kind: 'text' }
          : { type: 'block-start', index: 0, kind: 'tool-call', id: 'call', name: answer.name }
        yield { type: 'delta', index: 0, text: isText ? answer : JSON.stringify(answer.input) }
      }
      yield { type: 'finish', kind: isText ? 'stop' : 'tool-calls' }
    },
  } as never)
  ctx.provide('settings', settings as never)
  const notices: string[] = []
  const showNotification = ({ title }: { title: string }) => void notices.push(title)
  const agentBrowser = { list: () => [] }
  ctx.provide('desktopRuntime', { locale: 'en', showNotification, agentBrowser } as never)
  for (const plugin of [persistence, sessions, workspaces, tools, agents]) await ctx.plugin(plugin as Plugin)
  // The folder is made before it is registered as a workspace; `recursive` lets a second host
  // start where it already exists.
  mkdirSync(path.join(folder, 'work'), { recursive: true })
  const workspace = await ctx.workspaceRegistry.create(path.join(folder, 'work'))

  // Runs after the plugins are loaded but before the task service exists, so a test can add to the
  // context what the service should find there.
  await prepare(ctx)
  const automations = new DesktopAutomationService(ctx, settings, path.join(folder, 'history.sqlite'))
  // A function is passed instead of a list, so the targets can read the tasks as they are at the
  // time of asking.
  const targets = createAutomationTargets(() => automations.list())
  ctx.provide('desktopAutomationTargets', targets)
  ctx.effect(() => () => automations.close())
  return { ctx, automations, workspace, requests, warnings, notices }
}

export const MODEL = { provider: 'p', model: 'm' }

/** Every day at nine in Berlin, in a conversation of its own. */
export function testDraft(given: Partial<AutomationDraft> = {}): AutomationDraft {
  // `given` replaces whole fields: a `schedule` in it must be complete, as nothing is merged
  // inside. The default one first runs on 1 January 2027 at 08:00 UTC.
  return {
    title: 'News',
    instruction: 'Read the news',
    target: { mode: 'new_chat', workspacePath: '/', model: MODEL },
    schedule: {
      kind: 'daily',
      interval: 1,
      weekdays: [],
      dayOfMonth: 1,
      time: '09:00',
      timezone: 'Europe/Berlin',
      anchorAt: '2027-01-01T00:00:00Z',
    },
    notification: 'all',
    enabled: true,
    creationMode: 'manual',
    ...given,
  }
}
