import type { AssistantPart } from '@kestrove-ai/kvr-session'
import type { Sentence } from './sentences.ts'

export { mentionOf } from './file-mention.ts'
export { isReadableLabel, legible, legibleHost, legibleProse } from './legible.ts'
export { foldedText, plainText } from './plain-text.ts'
export type { Sentence } from './sentences.ts'

/**
 * What the page and the host say to each other over their one connection. The host offers named
 * remotes with methods and streams; the page reaches them as `remote.<name>.<method>(…)` and
 * `remote.$watch(name, stream, args, listener)`.
 */
export type PageFrame =
  | { type: 'call'; id: number; remote: string; method: string; args: unknown[] }
  | { type: 'cancel'; id: number }
  | { type: 'watch'; id: number; remote: string; stream: string; args: unknown[] }
  | { type: 'unwatch'; id: number }

export type HostFrame =
  | { type: 'host'; host: HostInformation; remotes: string[] }
  | { type: 'result'; id: number; answer: RemoteAnswer }
  | { type: 'event'; id: number; data: unknown }

/** What every page shows first. The host begins these streams by itself, the first with the id -1, the next with -2. */
export const FIRST_STREAMS = [
  { remote: 'workspaces', stream: 'list' },
  { remote: 'sessions', stream: 'list' },
] as const

export interface HostInformation {
  /** The user's home directory on the host's machine. */
  home: string
  platform: string
}

/** `ok` false means that the call itself failed; `value` is whatever the service answered. */
export type RemoteAnswer<T = unknown> = { ok: true; value: T } | { ok: false; error: RemoteFailure }

export interface RemoteFailure {
  code: string
  message: string
  details?: unknown
}

/** Thrown by a remote method to give the page a code that it can tell apart. */
export class RemoteError extends Error {
  readonly code: string
  readonly details: unknown

  constructor(code: string, message: Sentence, details?: unknown) {
    super(message)
    this.name = 'RemoteError'
    this.code = code
    this.details = details
  }
}

/** What the call was for; fails in the host's words when it failed. */
export function accept<T>(answer: RemoteAnswer<T>): T {
  if (answer.ok) return answer.value
  const { code, message, details } = answer.error
  throw new RemoteError(code, message as Sentence, details)
}

/** The answer to every call while the host is away. */
export const HOST_AWAY = {
  ok: false,
  error: { code: 'remote/disconnected', message: 'The agent cannot be reached.' },
} as const satisfies RemoteAnswer

export type RemoteMethod = (call: { signal: AbortSignal }, ...args: any[]) => unknown
/** A method that refuses arguments of another shape before it does anything. */
export function checked<A extends unknown[]>(
  shape: { parse(args: unknown): A },
  work: (call: { signal: AbortSignal }, ...args: NoInfer<A>) => unknown,
): RemoteMethod {
  return (call, ...args) => work(call, ...readArguments(shape, args))
}

function readArguments<A>(shape: { parse(args: unknown): A }, args: unknown[]): A {
  try {
    return shape.parse(args)
  } catch (error) {
    const { issues } = error as { issues?: readonly { path: readonly PropertyKey[]; message: string }[] }
    const found = issues?.[0] ? [...issues[0].path, issues[0].message].map(String).join(': ') : String(error)
    throw new RemoteError('remote/arguments', `The request was not understood: ${found}`)
  }
}

/** Starts sending; the answer ends it. The first thing sent is the whole current state. */
export type RemoteStream = (send: (data: unknown) => void, ...args: any[]) => () => void

/** The host service `remotes`. */
export interface Remotes {
  register(name: string, methods: Record<string, RemoteMethod>, streams?: Record<string, RemoteStream>): () => void
}

/** The part of an answer under way with what it has gained. What was taken for words may turn out to be thoughts. */
export function grownPart(known: AssistantPart | undefined, gained: AssistantPart): AssistantPart {
  if (!known) return gained
  if (known.type === 'tool-call') return { ...known, input: `${known.input}${(gained as typeof known).input}` }
  return { ...(gained as typeof known), text: known.text + (gained as typeof known).text }
}

/** How many conversations a search answers at most. */
export const SEARCH_RESULT_LIMIT = 50

/**
 * Images take their own way: POST one as the whole body, with `?name=` if it has a name, and the answer
 * is its `ImageAttachment`, or `{ message }` with a failure status. GET with `?id=` answers the image.
 */
export const ATTACHMENTS_PATH = '/api/attachments'

/** What a message may carry. */
export const IMAGE_LIMITS = {
  mediaTypes: ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as readonly string[],
  maxImagesPerMessage: 10,
  maxImageDimension: 8_000,
  maxImagePixels: 40_000_000,
  maxImageBytes: 10 * 1024 * 1024,
  maxMessageImageBytes: 20 * 1024 * 1024,
} as const

/** The workspace for those who have chosen none, as it is stored: in one language, or in none. */
const DEFAULT_WORKSPACE_TITLES: readonly string[] = ['默认工作区', 'default-workspace']

export function workspaceTitle(title: string, titleOfDefault: string): string {
  return DEFAULT_WORKSPACE_TITLES.includes(title) ? titleOfDefault : title
}
