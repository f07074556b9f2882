import { AnswerError } from '../answer-error.ts'
import type { Target } from '../endpoints/http.ts'
import { networkCode } from '../endpoints/http.ts'
import type { LlmChunk, LlmRequest, LlmTool } from '../llm.ts'
import type { Choices } from './answer-stream.ts'
import { BrokenAnswer } from './answer-stream.ts'
import { askUntilAnswered } from './ask-until-answered.ts'
import { ChatDeltas } from './deltas.ts'
import { chatMessages } from './messages.ts'
import type { Way } from './other-requests.ts'
import { isOther, plainerWays, waysAskedFor } from './other-requests.ts'
import { plainSchema } from './plain-schema.ts'
import type { Refusal } from './refusals.ts'
import { isAboutRequest, isPassing, isRiddle, refusalError } from './refusals.ts'
import type { RequestForms } from './request-forms.ts'
import { USUAL_FORMS } from './request-forms.ts'
import { shorten } from './shorten-conversation.ts'

/**
 * In bytes: about a million tokens. An hourly task that goes on in one conversation fills ten times as much in some
 * months, which no model reads, and each start would send it whole to find that out.
 */
const MOST_ROOM = 4 * 1024 * 1024
/** So many refusals in a row are taken at their word. */
const MOST_TRUSTED = 2

/** How long a model is taken for what it was: behind the same name a server may have another one by then. */
const LEARNT_MS = 60 * 60 * 1000

/** What a model has turned out to want or to refuse while it was used. */
export class LearntOfModel {
  #since = Date.now()
  /** It has answered since the start. */
  answers = false
  /** How many answers have come to no end that the endpoint tells, as long as none has. */
  silentEnds = 0
  forms: RequestForms = USUAL_FORMS
  /** By attachment id. */
  readonly refusedImages = new Set<string>()
  /** How long a conversation can be, by its id: what one was refused for need not be its length. */
  readonly rooms = new Map<string | undefined, number>()

  /** Lets go of what may have changed. */
  refresh(): void {
    if (Date.now() - this.#since < LEARNT_MS) return
    this.#since = Date.now()
    this.forms = USUAL_FORMS
    this.refusedImages.clear()
  }
}

/** What a request shows of its conversation, and who follows it. */
export interface Sight {
  /** Data addresses of images by attachment id, the latest first. */
  images: ReadonlyMap<string, string>
  /** Kept for the next request. */
  learnt: LearntOfModel
  /** Told of every answer, refusals too. */
  answered(response: Response): void
  /** Whether the endpoint has got another address meanwhile. */
  hasMoved(): boolean
}

/** One streamed answer of an endpoint of the chat-completions kind. */
export async function* streamChat(target: Target, request: LlmRequest, sight: Sight): AsyncGenerator<LlmChunk> {
  const deltas = new ChatDeltas()
  try {
    for await (const choice of await ask(target, request, sight)) {
      yield* deltas.read(choice)
      if (choice.finish_reason === 'content_filter') {
        throw new AnswerError(
          `${target.name} held its answer back because of its rules for content. Ask in other words, or choose another model.`,
        )
      }
    }
  } catch (error) {
    request.signal.throwIfAborted()
    if (error instanceof AnswerError) throw error
    if (error instanceof BrokenAnswer) throw await broken(error, target, request)
    const code = networkCode(error)
    if (!code) {
      throw new AnswerError(
        `${target.name} sent an answer that cannot be read. If this comes again, choose another model.`,
      )
    }
    throw brokenOff(target, code)
  }
  const { learnt } = sight
  if (deltas.hasEnd) learnt.silentEnds = Number.NEGATIVE_INFINITY
  else learnt.silentEnds += 1
  // Some never tell an end. Others were cut off, and are asked again.
  if (learnt.silentEnds > 1) yield* deltas.read({ finish_reason: 'stop' })
  let ended = false
  for (const chunk of deltas.finish()) {
    ended = chunk.type === 'finish'
    yield chunk
  }
  if (!ended) throw brokenOff(target)
}

function brokenOff({ name }: Target, code?: string): AnswerError {
  // After minutes of silence there is little hope for another answer.
  return new AnswerError(`${name} broke off its answer.`, code === 'UND_ERR_BODY_TIMEOUT' ? undefined : {})
}

async function broken({ refusal }: BrokenAnswer, target: Target, { model, signal }: LlmRequest): Promise<AnswerError> {
  const { message, words } = await refusalError(refusal, { target, model: model.model, signal })
  return new AnswerError(message, isPassing(refusal) ? {} : undefined, words)
}

/** Asks in another way when the endpoint refuses a part of the request, in whatever words. */
async function ask(target: Target, request: LlmRequest, sight: Sight): Promise<Choices> {
  const { learnt, answered, hasMoved } = sight
  const asked = new Set<string>()
  const isNew = (way: Way) => !asked.has(bodyOf(request, way))
  const open = (body: string, mostFaults: number) =>
    askUntilAnswered(target, body, { request, answered, isKnown: learnt.answers, hasMoved, mostFaults })
  let way: Way = {
    forms: learnt.forms,
    images: new Map([...sight.images].filter(([id]) => !learnt.refusedImages.has(id))),
    room: learnt.rooms.get(request.sessionId) ?? MOST_ROOM,
  }
  /** With all changes that were of use so far. */
  let known = way
  let first: Refusal | undefined
  let last: Refusal | undefined
  const refused = (more?: { isOfAll: boolean }) =>
    refusalError(first!, { target, model: request.model.model, signal: request.signal, ...more })
  let isGreeted = false
  let mostFaults = 2
  for (;;) {
    const body = bodyOf(request, way)
    asked.add(body)
    const opened = await open(body, mostFaults)
    if ('choices' in opened) {
      learn(learnt, { request, sight, way, known })
      return opened.choices
    }
    const { refusal } = opened
    first ??= refusal
    if (last && isOther(refusal, last)) known = way
    last = refusal
    const base = { ...way, forms: known.forms }
    const wanted = isAboutRequest(refusal) ? waysAskedFor(refusal, base, request).find(isNew) : undefined
    if (wanted && (isGreeted || (asked.size <= MOST_TRUSTED && !isPassing(refusal)))) {
      way = wanted
    } else if (!isGreeted && (wanted || isRiddle(refusal))) {
      const stream = await streamOfGreeting(base.forms.stream, async (form) => {
        const greeted = await open(greeting(request, form), 1)
        if (!('choices' in greeted)) return false
        for await (const _ of greeted.choices) break
        return true
      })
      if (stream) {
        // The same once more: it may have been chance.
        isGreeted = true
        mostFaults = 1
        way = { ...base, forms: { ...base.forms, stream } }
        known = way
      } else if (isPassing(refusal) && refusal.status) {
        mostFaults = Number.POSITIVE_INFINITY
      } else throw await refused({ isOfAll: true })
    } else {
      const plainer = isRiddle(refusal) ? plainerWays(known, way, request).find(isNew) : undefined
      if (!plainer) throw await refused()
      way = plainer
    }
  }
}

/**
 * How the endpoint answers a mere greeting; nothing where it doesn't, as with an account that has to be paid: then no
 * other request would help either.
 */
async function streamOfGreeting(
  usual: RequestForms['stream'],
  isAnswered: (form: RequestForms['stream']) => Promise<boolean>,
): Promise<RequestForms['stream'] | undefined> {
  const other = usual === 'asked' ? 'never' : 'asked'
  if (await isAnswered(usual)) return usual
  if (!(await isAnswered(other))) return undefined
  return (await isAnswered(usual)) ? usual : other
}

interface Success {
  request: LlmRequest
  sight: Sight
  way: Way
  known: Way
}

/** Keeps what has led to an answer, and tells what the model doesn't get. */
function learn(learnt: LearntOfModel, { request, sight, way, known }: Success): void {
  const { messages, sessionId, tools } = request
  const { forms, images, room } = way
  learnt.answers = true
  learnt.forms = forms
  if (room < MOST_ROOM) learnt.rooms.set(sessionId, room)
  // Where more than the images was changed, that may have been enough.
  if (forms === known.forms && room === known.room) {
    for (const id of sight.images.keys()) if (!images.has(id)) learnt.refusedImages.add(id)
  }
  if (shorten(messages, way.room) !== messages) request.shortened?.()
  if (hasUnseen(request, way)) request.unseen?.()
  if (tools.length && way.forms.tools === 'never') request.toolless?.()
}

/** Whether the user shows something in his last message that the model doesn't get to see. */
function hasUnseen({ messages }: LlmRequest, { forms, images }: Way): boolean {
  const last = messages.findLast((message) => message.role === 'user' && message.source.kind === 'user')
  const isSeen = (id: string) => forms.images === 'shown' && images.has(id)
  return last?.content.some((part) => part.type === 'image' && !isSeen(part.attachment.attachmentId)) ?? false
}

function bodyOf(request: LlmRequest, { forms, images, room }: Way): string {
  const { model, system, messages, maxOutputTokens, reasoningEffort } = request
  const tools = forms.tools === 'never' ? [] : request.tools
  return JSON.stringify({
    model: model.model,
    messages: chatMessages(system, shorten(messages, room), {
      model,
      forms,
      images: forms.images === 'shown' ? images : new Map(),
    }),
    tools: tools.length ? tools.map((tool) => ({ type: 'function', function: described(tool, forms) })) : undefined,
    ...(forms.limit !== 'never' && { [forms.limit]: maxOutputTokens }),
    reasoning_effort: forms.effort === 'named' ? reasoningEffort : undefined,
    stream: forms.stream === 'asked' ? true : undefined,
  })
}

function greeting({ model }: LlmRequest, stream: RequestForms['stream']): string {
  const messages = [{ role: 'user', content: 'Hello!' }]
  return JSON.stringify({ model: model.model, messages, stream: stream === 'asked' ? true : undefined })
}

function described(tool: LlmTool, { schemas }: RequestForms): LlmTool {
  return schemas === 'whole' ? tool : { ...tool, parameters: plainSchema(tool.parameters) }
}
