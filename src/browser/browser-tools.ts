import type { Agent } from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-attachments'
import type { Tool, ToolCall, ToolDispatch, ToolOutcome } from '@kestrove-ai/kvr-tools'
import { defineTool, Unanswered } from '@kestrove-ai/kvr-tools'
import { permissionToOpen, permissionToType } from '@kestrove-ai/kvr-web/sending'
import type { Context } from '@kestrove-ai/ravlin'
import { messageOf } from '../common/message-of.ts'
import { isHeardByAnotherUser } from '../common/port-owner.ts'
import { isRecord } from '../common/records.ts'
import type { AgentBrowserSnapshot, AgentBrowserState, DesktopAgentBrowserRuntime } from './agent-browser.ts'
import {
  actionOutput,
  closeOutput,
  screenshotOutput,
  sessionOutput,
  sessionResult,
  snapshotOutput,
} from './browser-tool-outputs.ts'
import { typesNothing } from './key-details.ts'
import type { TabwrightRuntime, TabwrightSessionState, TabwrightSnapshot } from './tabwright/tabwright.ts'
import { isTabwrightUnavailable } from './tabwright/tabwright.ts'

export const name = 'desktop-browser-tools'
export const inject = ['tools', 'desktopRuntime', 'attachments']

/** One second more than the longest wait, whose own end says more. */
const WAIT_TIMEOUT_MS = 31_000

/** Of one conversation. Each takes memory as long as it is open, and agents forget theirs. */
const MOST_PAGES = 10

const sessionId = { type: 'string', required: true, description: 'Desktop browser session id.' } as const
const url = { type: 'string', required: true, description: 'HTTP(S) URL.' } as const
const ref = { type: 'string', required: true } as const

/** Gives agents a browser: the user's own while its extension is connected, else the one inside the window. */
export function apply(ctx: Context): void {
  const { agentBrowser, tabwright } = ctx.desktopRuntime
  ctx.on('web/server-of-others', isHeardByAnotherUser)
  ctx.on('session/disposed', ({ id }) => {
    agentBrowser.closeOwner(id)
    tabwright.closeOwner(id)
  })
  // Its pages would go with the session.
  ctx.on(
    'session/in-use',
    ({ id }) =>
      [...agentBrowser.list(), ...tabwright.list()].some(({ ownerSessionId }) => ownerSessionId === id) || undefined,
  )
  ctx.on('session/event', ({ id }, { type, data }) => {
    if (type !== 'inbox/inserted' || data.message.source.kind !== 'user') return
    const owners = new Set(agentBrowser.list().map(({ ownerSessionId }) => ownerSessionId))
    for (const owner of owners) if (worksFor(ctx, owner, id)) agentBrowser.giveBack(owner)
  })
  // What it has found is in its last message, and nobody would close its pages, but for one that the user works in.
  ctx.on('subagent/end', ({ id }) => {
    for (const { sessionId, ownerSessionId, owner } of agentBrowser.list()) {
      if (ownerSessionId !== id) continue
      if (owner === 'agent') agentBrowser.closeNow(sessionId, id)
      else void agentBrowser.handedBack(sessionId).then(() => agentBrowser.closeNow(sessionId, id))
    }
    tabwright.closeOwner(id)
  })
  waitForUsers(ctx, agentBrowser)
  for (const tool of browserTools(ctx, agentBrowser, tabwright))
    ctx.effect(() => ctx.tools.register(tool, { first: true }), `kvr-plugin-desktop: tool ${tool.name}`)
}

/** Whether the session is the conversation itself, or a subagent that it has started. */
function worksFor(ctx: Context, id: string, conversation: string): boolean {
  if (id === conversation) return true
  const { origin, parentSession } = ctx.get('agents')?.get(id)?.session.header ?? {}
  return origin === 'subagent' && parentSession !== undefined && worksFor(ctx, parentSession, conversation)
}

/**
 * A step on a page that its user has taken over waits until they hand it back. That is no time of the step itself, so
 * its limit counts only then.
 */
function waitForUsers(ctx: Context, browser: DesktopAgentBrowserRuntime): void {
  const wait = async ({ name, input, signal }: ToolDispatch, next: () => Promise<ToolOutcome>) => {
    const id = name.startsWith('browser_') && name !== 'browser_close' && isRecord(input) && input.session_id
    if (typeof id !== 'string') return next()
    for (;;) {
      await browser.handedBack(id, signal)
      try {
        return await next()
      } catch (error) {
        // They have taken it over meanwhile.
        if (messageOf(error) !== 'BROWSER_CONTROL_PAUSED') throw error
      }
    }
  }
  ctx.on('tools/execute', wait, { global: true })
}

function browserTools(ctx: Context, agentBrowser: DesktopAgentBrowserRuntime, tabwright: TabwrightRuntime): Tool[] {
  const inWindow = agentsBrowser(agentBrowser)
  /** Every other session is one of the window. */
  const usersOwn = new Set<string>()
  const browserOf = (id: string): Browser => (usersOwn.has(id) ? tabwright : inWindow)
  const askToType = async (agent: Agent | undefined, id: string, ref: string | undefined, text: string) => {
    const ofUser = () => tabwright.list().find(({ sessionId }) => sessionId === id)?.url
    const receiver = (await agentBrowser.receiverOf(id, ref)) ?? ofUser()
    return receiver === undefined ? undefined : await permissionToType(ctx, agent, receiver, text)
  }
  const telling = <Answer extends object>(answer: Answer, id: string, call: ToolCall) => {
    const questions = agentBrowser.takeQuestions(id, ownerOf(call))
    return questions.length ? { ...answer, page_asked: questions } : answer
  }

  return [
    defineTool({
      name: 'browser_open',
      description:
        'Start every browser task here. Use Tabwright only when its browser extension is already connected; otherwise open the sidebar Agent Browser directly. Never launch an external browser to probe or recover the extension. Do not run twk startup, retries or doctor first. Continue with the returned sessionId using browser_* tools on the selected provider.',
      parameters: { url },
      output: sessionOutput,
      permission: (input, { agent }) => permissionToOpen(ctx, agent, input.url),
      presentCall: () => ({ title: 'Open page', kind: 'fetch' }),
      execute: async (input, call) => {
        const owner = ownerOf(call)
        try {
          const state = await tabwright.open(owner, input.url, call.signal)
          usersOwn.add(state.sessionId)
          return sessionResult(state)
        } catch (error) {
          if (!isTabwrightUnavailable(error)) throw error
          call.signal.throwIfAborted()
          failIfFull(agentBrowser, owner)
          const state = await reached(agentBrowser.open(owner, input.url, call.signal))
          const answer = { ...sessionResult(state), provider: 'agent-browser', fallback_reason: messageOf(error) }
          return telling(answer, state.sessionId, call)
        }
      },
    }),
    defineTool({
      name: 'browser_navigate',
      description: 'Navigate a desktop browser session.',
      parameters: { session_id: sessionId, url },
      output: sessionOutput,
      permission: (input, { agent }) => permissionToOpen(ctx, agent, input.url),
      presentCall: () => ({ title: 'Open page', kind: 'fetch' }),
      execute: async ({ session_id: id, url: address }, call) =>
        telling(sessionResult(await browserOf(id).navigate(id, address, ownerOf(call), call.signal)), id, call),
    }),
    defineTool({
      name: 'browser_snapshot',
      description: 'Read interactive page elements and opaque refs from a desktop browser session.',
      parameters: { session_id: sessionId },
      output: snapshotOutput,
      presentCall: () => ({ title: 'Look at page', kind: 'fetch' }),
      execute: async ({ session_id: id }, call) => {
        const { text, ...snapshot } = await browserOf(id).snapshot(id, ownerOf(call), call.signal)
        return telling(text === undefined ? snapshot : { ...snapshot, raw_text: text }, id, call)
      },
    }),
    defineTool({
      name: 'browser_click',
      description: 'Click an opaque ref from browser_snapshot.',
      parameters: { session_id: sessionId, ref },
      output: actionOutput,
      presentCall: () => ({ title: 'Click on page', kind: 'fetch' }),
      execute: async ({ session_id: id, ref: element }, call) => {
        await browserOf(id).click(id, element, ownerOf(call), call.signal)
        return telling({ ok: true }, id, call)
      },
    }),
    defineTool({
      name: 'browser_fill',
      description: 'Fill an input ref from browser_snapshot.',
      parameters: { session_id: sessionId, ref, value: { type: 'string', required: true } },
      output: actionOutput,
      permission: ({ session_id: id, ref, value }, { agent }) => askToType(agent, id, ref, value),
      presentCall: () => ({ title: 'Fill in field', kind: 'fetch' }),
      execute: async ({ session_id: id, ref: element, value }, call) => {
        await browserOf(id).fill(id, element, value, ownerOf(call), call.signal)
        return telling({ ok: true }, id, call)
      },
    }),
    defineTool({
      name: 'browser_press',
      description: 'Press a key in a desktop browser session.',
      parameters: { session_id: sessionId, key: { type: 'string', required: true }, ref: { type: 'string' } },
      output: actionOutput,
      permission: ({ session_id: id, key, ref }, { agent }) =>
        typesNothing(key) ? undefined : askToType(agent, id, ref, key),
      presentCall: () => ({ title: 'Press key', kind: 'fetch' }),
      execute: async ({ session_id: id, key, ref: element }, call) => {
        await browserOf(id).press(id, key, element, ownerOf(call), call.signal)
        return telling({ ok: true }, id, call)
      },
    }),
    defineTool({
      name: 'browser_wait',
      description: 'Wait until visible page text appears.',
      parameters: { session_id: sessionId, text: { type: 'string', required: true }, timeout_ms: { type: 'integer' } },
      output: sessionOutput,
      timeoutMs: WAIT_TIMEOUT_MS,
      presentCall: () => ({ title: 'Wait for text', kind: 'fetch' }),
      execute: async ({ session_id: id, text, timeout_ms: timeoutMs }, call) =>
        telling(sessionResult(await browserOf(id).wait(id, text, timeoutMs, ownerOf(call), call.signal)), id, call),
    }),
    defineTool({
      name: 'browser_screenshot',
      description: 'Capture a desktop browser page as a PNG image.',
      parameters: { session_id: sessionId },
      output: screenshotOutput,
      presentCall: () => ({ title: 'Take picture of page', kind: 'fetch' }),
      execute: async ({ session_id: id }, call) => {
        const image = await browserOf(id).screenshot(id, ownerOf(call), call.signal)
        const picture = {
          data: Buffer.from(image, 'base64'),
          mediaType: 'image/png',
          name: `desktop-browser-${id}.png`,
        }
        const attachment = await ctx.attachments.saveImage(picture)
        return { image_base64: image, mime_type: 'image/png', attachment }
      },
    }),
    defineTool({
      name: 'browser_close',
      description: 'Close a desktop browser session and its tab.',
      parameters: { session_id: sessionId },
      output: closeOutput,
      presentCall: () => ({ title: 'Close page', kind: 'fetch' }),
      execute: async ({ session_id: id }, call) => {
        const closed = (await browserOf(id).close(id, ownerOf(call), call.signal)) !== false
        if (closed) usersOwn.delete(id)
        return telling({ closed, session_id: id }, id, call)
      },
    }),
  ]
}

/** What agents may do to a page, wherever it is. */
interface Browser {
  navigate(id: string, url: string, owner: string, signal: AbortSignal): Promise<State>
  snapshot(id: string, owner: string, signal: AbortSignal): Promise<AgentBrowserSnapshot & Partial<TabwrightSnapshot>>
  click(id: string, ref: string, owner: string, signal: AbortSignal): Promise<void>
  fill(id: string, ref: string, value: string, owner: string, signal: AbortSignal): Promise<void>
  press(id: string, key: string, ref: string | undefined, owner: string, signal: AbortSignal): Promise<void>
  wait(id: string, text: string, timeoutMs: number | undefined, owner: string, signal: AbortSignal): Promise<State>
  screenshot(id: string, owner: string, signal: AbortSignal): Promise<string>
  /** Answers false when its user has kept it. */
  close(id: string, owner: string, signal: AbortSignal): Promise<unknown>
}

type State = AgentBrowserState | TabwrightSessionState

/** The one inside the window, which can do more for its user. */
function agentsBrowser(browser: DesktopAgentBrowserRuntime): Browser {
  return {
    navigate: (id, address, owner, signal) => reached(browser.navigate(id, address, owner, false, signal)),
    snapshot: (...call) => browser.snapshot(...call),
    click: (...call) => browser.click(...call),
    fill: (...call) => browser.fill(...call),
    press: (...call) => browser.press(...call),
    wait: (...call) => browser.wait(...call),
    screenshot: (id, owner, signal) => browser.screenshot(id, owner, false, signal),
    close: (...call) => browser.leave(...call),
  }
}

/** Where nobody answers an agent has read nothing, and its next guess is as free as this one. */
async function reached<Page>(loading: Promise<Page>): Promise<Page> {
  return await loading.catch((error) => {
    throw error.name === 'LoadError' ? new Unanswered(error.message) : error
  })
}

/** Names the pages: an agent may have forgotten what it could close. */
function failIfFull(browser: DesktopAgentBrowserRuntime, owner: string): void {
  const open = browser.list().filter(({ ownerSessionId }) => ownerSessionId === owner)
  if (open.length < MOST_PAGES) return
  const pages = open.map((page) => `${page.sessionId} ${page.url.slice(0, 200)}`)
  throw new Error(
    `BROWSER_TOO_MANY_PAGES: ${open.length} pages are open. Use one of them with browser_navigate, or close some with browser_close:\n${pages.join('\n')}`,
  )
}

function ownerOf({ agent }: ToolCall): string {
  if (!agent?.id) throw new Error('BROWSER_OWNER_REQUIRED')
  return agent.id
}
