import { domainToUnicode } from 'node:url'
import type { Agent } from '@kestrove-ai/kvr-agent'
import type { ContentPart, SessionEvent } from '@kestrove-ai/kvr-session'
import type { Permission } from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { isRecord } from '../common/records.ts'

/** What people write to an agent themselves: also the instruction of a task, which they have allowed. */
const OF_PEOPLE = ['user', 'desktop-automations']

/** Tools whose answers are what a page says. */
const OF_PAGES = /^(?:browser_|web_)/

/**
 * An address can carry away what the agent has read before. So the user is asked, as before a page is fetched, unless
 * they, or a page that was seen so far, have named its site. What stays on this machine is carried nowhere.
 */
export function permissionToOpen(ctx: Context, agent: Agent | undefined, address: string): Permission | undefined {
  const url = URL.parse(address.trim())
  if (!url || !/^https?:$/.test(url.protocol) || isOfThisMachine(url)) return undefined
  if (agent && isNamed(url, conversationsOf(ctx, agent))) return undefined
  return {
    displayReason: { en: `Read the web page ${address}`, zh: `读取网页 ${address}` },
    detail: address,
    covers: { kind: 'site', name: url.host },
  }
}

function isOfThisMachine({ hostname }: URL): boolean {
  return /^(?:(?:.+\.)?localhost|127(?:\.\d+){3}|\[::1\])$/.test(hostname)
}

/** A subagent knows the user only through those above it. */
function conversationsOf(ctx: Context, { session }: Agent): (readonly SessionEvent[])[] {
  const found = [session.events]
  let { header } = session
  while (header.origin === 'subagent' && header.parentSession) {
    const parent = ctx.get('agents')?.get(header.parentSession)
    if (!parent) break
    found.push(parent.session.events)
    header = parent.session.header
  }
  return found
}

function isNamed(url: URL, conversations: (readonly SessionEvent[])[]): boolean {
  const site = siteOf(url)
  // Chinese names have a form of their own in addresses.
  const names = [site, site.replace(/^[^:]+/, domainToUnicode)].map(RegExp.escape)
  const mention = new RegExp(`(?<![\\w.-])(?:www\\.)?(?:${names.join('|')})(?![\\w-]|\\.\\w|:\\d)`, 'i')
  return conversations.some((events) => {
    /** What the agent has asked for itself names nothing, also where a page repeats it. */
    const asked = new Map<string, string>()
    return events.some(({ type, data }) => {
      if (type === 'user/message') return OF_PEOPLE.includes(data.source.kind) && mention.test(textOf(data.content))
      if (type === 'assistant/message') {
        for (const part of data.message.content)
          if (part.type === 'tool-call' && isRecord(part.input) && typeof part.input.url === 'string')
            asked.set(part.id, part.input.url)
      }
      if (type !== 'tool/result' || data.result.failed || !OF_PAGES.test(data.result.name)) return false
      const opened = URL.parse(asked.get(data.result.callId) ?? '')
      if (opened && siteOf(opened) === site) return true
      const text = textOf(data.result.content)
      return mention.test(text) && mention.test(without(text, [...asked.values()]))
    })
  })
}

function siteOf({ host }: URL): string {
  return host.replace(/^www\./, '')
}

function textOf(content: readonly ContentPart[]): string {
  return content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n')
}

function without(text: string, addresses: readonly string[]): string {
  return addresses.reduce((rest, address) => {
    const written = [address, URL.parse(address)?.href ?? address]
    return written.reduce((left, form) => (form ? left.replaceAll(form, ' ') : left), rest)
  }, text)
}
