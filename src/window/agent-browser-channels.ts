/*
 * Connects the page of a window with the browser runtime, in both directions. Calls from the page
 * arrive as unknown values, are checked here and go on to the runtime, while changed and closed
 * sessions are sent to the page as messages. The returned releases end the subscriptions and the
 * answers, so the caller has to keep them.
 */
import type { Release, Window } from 'desktop-webview'
import { z } from 'zod'
import type { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import type { AgentBrowserState } from '../browser/agent-browser-contract.ts'
import {
  AGENT_BROWSER_CHANGED,
  AGENT_BROWSER_CLOSED,
  AGENT_BROWSER_OPERATIONS,
} from '../browser/browser-bridge-contract.ts'
import type { Answer } from './bridge-channels.ts'
import { NewestStates } from './newest-states.ts'

const Id = z.string().min(1)
const Area = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() })

/** What the user of the main window does with the pages that agents drive. */
export function answerAgentBrowser(window: Window, answer: Answer, browser: DesktopAgentBrowserRuntime): Release[] {
  browser.attachWindow(window)
  // The arguments are matched by position, so their order has to stay the one the page sends. The
  // Record asks for a function for each listed name, since the list drives the registration below.
  const operations: Record<(typeof AGENT_BROWSER_OPERATIONS)[number], (...values: unknown[]) => unknown> = {
    list: () => browser.list(),
    // The page sends the url first, but the runtime takes the owner first.
    open: (url, owner, tabId) => browser.open(idOf(owner), idOf(url), undefined, idOf(tabId)),
    state: (id, owner) => {
      const state = browser.get(idOf(id))
      // get takes only the id, so the owner is compared here instead of being handed on.
      if (state.ownerSessionId !== idOf(owner)) throw new Error('BROWSER_SESSION_FORBIDDEN')
      return state
    },
    owner: (id, control, owner) =>
      browser.setOwner(idOf(id), read(z.enum(['human', 'agent']), control, 'BROWSER_INVALID_OWNER'), idOf(owner)),
    navigate: (id, url, owner) =>
      browser.navigate(idOf(id), read(z.string(), url, 'BROWSER_INVALID_URL'), idOf(owner), true),
    back: (id, owner) => browser.back(idOf(id), idOf(owner), true),
    forward: (id, owner) => browser.forward(idOf(id), idOf(owner), true),
    reload: (id, owner) => browser.reload(idOf(id), idOf(owner), true),
    external: (id, owner) => browser.openExternal(idOf(id), idOf(owner)),
    // The browser reads the viewport itself.
    viewport: (id, owner, viewport) => browser.setViewport(idOf(id), idOf(owner), viewport as never, true),
    screenshot: (id, owner) => browser.screenshot(idOf(id), idOf(owner), true),
    close: (id, owner) => browser.closeNow(idOf(id), idOf(owner)),
    bounds: (id, owner, value) => {
      // Zod drops keys that Area doesn't name, so the runtime gets just the four numbers.
      const area = read(Area, value, 'BROWSER_INVALID_BOUNDS')
      browser.setBounds(idOf(id), idOf(owner), area)
    },
    visible: (id, owner, value) => {
      const visible = read(z.boolean(), value, 'BROWSER_INVALID_VISIBILITY')
      browser.setVisible(idOf(id), idOf(owner), visible)
    },
  }
  const changes = new NewestStates<AgentBrowserState>((state) => window.page.send(AGENT_BROWSER_CHANGED, state))
  return [
    browser.subscribe((state) => changes.add(state.sessionId, state)),
    browser.subscribeClosed((id) => {
      // Forgotten before the message goes out, so that no state kept under this id follows the
      // news of its closing.
      changes.forget(id)
      window.page.send(AGENT_BROWSER_CLOSED, id)
    }),
    () => changes.release(),
    ...AGENT_BROWSER_OPERATIONS.map((name) => answer(`desktop.agent-browser.${name}`, operations[name])),
  ]
}

/**
 * Sessions, owners and tabs share this check, so an empty or missing one gives the same refusal
 * for all.
 */
function idOf(value: unknown): string {
  return read(Id, value, 'BROWSER_INVALID_SESSION')
}

function read<Value>(schema: z.ZodType<Value>, value: unknown, refusal: string): Value {
  const { success, data } = schema.safeParse(value)
  // The page gets a fixed code in place of zod's own account of the value.
  if (!success) throw new Error(refusal)
  return data
}
