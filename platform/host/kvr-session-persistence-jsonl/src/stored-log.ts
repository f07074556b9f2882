import type { SessionEvent, SessionHeader, SessionInfo } from '@kestrove-ai/kvr-session'
import { followSession, linesOf, newSessionInfo, readSessionEvent, readSessionHeader } from '@kestrove-ai/kvr-session'

/** What a log file says. A line that cannot be read is passed over, and the rest still counts. */
export interface StoredLog {
  events: readonly SessionEvent[]
  info: SessionInfo
  /** Where the next line belongs. What follows there is a line that never arrived whole. */
  end: number
  /** The last line, when only its line feed is missing. */
  unfinished: string
}

/** `findHeader` is asked for what a damaged first line said, as long as anything else can be read. */
export function parseLog(
  bytes: Buffer,
  warn: (problem: string) => void,
  findHeader: (line: string) => Omit<SessionHeader, 'createdAt'> | undefined = () => undefined,
): StoredLog | undefined {
  const end = bytes.lastIndexOf('\n') + 1
  const rest = bytes.toString('utf8', end)
  const unfinished = parseLine(rest) ? `${rest}\n` : ''
  const lines = linesOf(unfinished ? bytes : bytes.subarray(0, end))
  const first: string = lines.next().value ?? ''
  const events: SessionEvent[] = []
  let number = 1
  for (const line of lines) {
    number += 1
    if (!line) continue
    const event = readSessionEvent(parseLine(line))
    if (event) events.push(event)
    else warn(`line ${number} cannot be read and is passed over`)
  }
  let header = headerOf(first)
  const found = header || !events[0] ? undefined : findHeader(first)
  if (found) header = { createdAt: events[0]!.time, ...found }
  return header && { events, info: events.reduce(followSession, newSessionInfo(header)), end, unfinished }
}

function headerOf(line: string): SessionHeader | undefined {
  const { type, ...first } = parseLine(line) ?? {}
  return type === 'session' ? readSessionHeader(first.version === 2 ? renewedHeader(first) : first) : undefined
}

function renewedHeader({ id, createdAt, cwd, agentPreset, parentSession }: Record<string, unknown>) {
  const time = typeof createdAt === 'number' ? new Date(createdAt).toISOString() : createdAt
  // This preset has another name now.
  const preset = agentPreset === 'code' ? 'ptc' : agentPreset
  return { version: 4, id, createdAt: time, cwd, agentPreset: preset, parentSession }
}

export function parseLine(line: string): Record<string, unknown> | undefined {
  try {
    const value = JSON.parse(line)
    return typeof value === 'object' && value !== null ? value : undefined
  } catch {
    return undefined
  }
}
