import type { IncomingMessage, ServerResponse } from 'node:http'
import {
  error,
  finishJson,
  INVALID_BODY,
  isSameOriginLoopbackRequest,
  parsePostBody,
} from '../common/desktop-loopback.ts'
import { messageOf } from '../common/message-of.ts'
import { isRecord } from '../common/records.ts'
import type { DesktopAutomationService } from './automations.ts'
import { AutomationCancellationConflict } from './tracker.ts'

export const DESKTOP_AUTOMATIONS_PATH = '/desktop/automations'

const MAX_BODY_BYTES = 32 * 1024
const READING = ['targets', 'list', 'execution-state', 'runs']

/** Lists, changes and runs tasks for the page; `action` in the address says what is wanted. */
export async function handleDesktopAutomationsRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  automations: DesktopAutomationService,
): Promise<void> {
  const isGet = request.method === 'GET'
  if (!isSameOriginLoopbackRequest(request, expectedOrigin, !isGet)) {
    return finishJson(response, 403, error('forbidden'))
  }
  const { searchParams: asked } = new URL(request.url ?? '/', expectedOrigin)
  const action = asked.get('action') ?? 'list'
  const isReading = isGet && READING.includes(action)
  if (!isReading && request.method !== 'POST') {
    return finishJson(response, 405, error('method not allowed'), 'POST')
  }
  const body = isReading ? undefined : await parsePostBody(request, response, MAX_BODY_BYTES)
  if (body === INVALID_BODY) return
  try {
    const value = isReading ? await read(automations, action, asked) : await change(automations, action, asked, body)
    finishJson(response, STATUS[action] ?? 200, value)
  } catch (cause) {
    finishJson(response, statusOf(cause), error(messageOf(cause) || 'automation request failed'))
  }
}

/** Of answers; everything else is 200. */
const STATUS: Record<string, number> = { create: 201, 'cancel-run': 202 }

class Refusal extends Error {
  readonly status: number

  constructor(status: number, message: string) {
    super(message)
    this.status = status
  }
}

async function read(automations: DesktopAutomationService, action: string, asked: URLSearchParams): Promise<unknown> {
  switch (action) {
    case 'targets':
      return { targets: await automations.pluginTargets() }
    case 'execution-state':
      return automations.executionState()
    case 'runs': {
      const limit = asked.get('limit')
      const cursor = asked.get('cursor') ?? undefined
      return automations.runsPage(idFrom(asked), cursor, limit === null ? undefined : Number(limit))
    }
    default:
      return listing(automations)
  }
}

async function listing(automations: DesktopAutomationService) {
  const obstacles = automations.obstacles()
  const latest = await automations.latestRuns()
  const { length } = Object.keys(obstacles)
  return {
    definitions: automations.list(),
    execution: automations.executionState(),
    ...(length && { obstacles }),
    ...(latest.length && { latest }),
  }
}

async function change(
  automations: DesktopAutomationService,
  action: string,
  asked: URLSearchParams,
  body: unknown,
): Promise<unknown> {
  switch (action) {
    case 'confirm-execution':
      throw new Refusal(410, '任务已自动使用当前登录上下文，无需确认。')
    case 'creation-prompt': {
      const { sessionId, prompt } = isRecord(body) ? body : {}
      if (typeof sessionId !== 'string' || typeof prompt !== 'string') {
        throw new Refusal(400, 'invalid automation creation prompt')
      }
      await automations.injectCreationPrompt(sessionId, prompt)
      return { accepted: true }
    }
    case 'preview':
      return automations.preview(body)
    case 'create':
      return automations.create(body)
  }
  const id = idFrom(asked)
  switch (action) {
    case 'update':
      return automations.update(id, body as object)
    case 'archive':
      await automations.archive(id)
      return { ok: true }
    case 'run':
      return { run: await automations.runNow(id) }
    case 'cancel-run':
      await automations.cancelRun(id, idFrom(asked, 'runId', 'automation run id required'))
      return { accepted: true }
    default:
      throw new Refusal(404, 'unknown automation action')
  }
}

function idFrom(asked: URLSearchParams, name = 'id', missing = 'automation id required'): string {
  const id = asked.get(name)
  if (!id?.trim()) throw new Refusal(400, missing)
  return id
}

function statusOf(cause: unknown): number {
  if (cause instanceof Refusal) return cause.status
  if (cause instanceof AutomationCancellationConflict) return 409
  return messageOf(cause).includes('not found') ? 404 : 400
}
