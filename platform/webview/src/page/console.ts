/*
 * Turns three kinds of protocol events, namely console calls, uncaught exceptions and the
 * browser's own log entries, into one "console" event with a level and a text.
 */
import type { ProtocolSession } from '../browser/protocol.ts'
import type { DesktopPage } from './page.ts'
import { fromBrowser } from './private-address.ts'

/** Raises what a page writes to its console, and what the browser writes there about it. */
export function watchConsole(page: DesktopPage, session: ProtocolSession) {
  session.on('Runtime.consoleAPICalled', ({ type, args }) => {
    // A failed assertion counts as an error; types without a level of their own, such as "log" or
    // "table", become "info".
    const level = type === 'assert' ? 'error' : ['error', 'warning', 'debug'].includes(type) ? type : 'info'
    page.emit('console', { level, text: args.map(textOf).join(' ') })
  })
  session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const text = exceptionDetails.exception?.description ?? exceptionDetails.text
    page.emit('console', { level: 'error', text: `Uncaught ${text}` })
  })
  session.on('Log.entryAdded', ({ entry: { level, text, url } }) => {
    page.emit('console', {
      level: level === 'verbose' ? 'debug' : level,
      text: url ? `${text} (${fromBrowser(url)})` : text,
    })
  })
  // Comes after the listeners, because enabling also sends the entries collected so far.
  session.tell('Log.enable')
}

function textOf(value: { value?: unknown; description?: string; unserializableValue?: string }): string {
  if (value.description !== undefined) return value.description
  if (value.unserializableValue !== undefined) return value.unserializableValue
  // null has the type "object" and becomes "null" through JSON; undefined becomes "undefined"
  // through String.
  return typeof value.value === 'object' ? JSON.stringify(value.value) : String(value.value)
}
