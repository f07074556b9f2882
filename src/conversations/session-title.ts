/*
 * Gives a conversation its title from the first human message, and offers better words for stored
 * titles that are markup. A message with visual annotations is first summarized without a model;
 * that summary is then both the model's input and the title to fall back on. Other messages go to
 * the model as they are, and a failure there reaches the caller. Until a model has answered,
 * preview supplies a title from the message alone.
 */
import type { SessionTitleLlmConfig } from '@kestrove-ai/kvr-llm'
import { executeSessionTitleLlm, resolveSessionTitleLlmConfig, sessionTitleLlmFields } from '@kestrove-ai/kvr-llm'
import type {
  GeneratedSessionTitle,
  SessionProjection,
  SessionTitleProvider,
  SessionTitleRequest,
} from '@kestrove-ai/kvr-session'
import { normalizeSessionTitle } from '@kestrove-ai/kvr-session'
import type { ConfigOf, Context } from '@kestrove-ai/ravlin'
import { defineConfig } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { findFolderReferences } from '../common/folder-reference-contract.ts'
import { messageOf } from '../common/message-of.ts'
import { legacyAnnotationTitle, summarizeAnnotationPrompt } from './annotation-title.ts'

/**
 * Given to both checks, so a fraction and a zero are refused in the same words.
 */
const BAD_TARGET = 'title length targets must be positive integers'
const target = z.int(BAD_TARGET).min(1, BAD_TARGET)

export const name = 'desktop-session-title'
export const inject = ['sessionTitle', 'sessionProjections', 'llm', 'sessions']
export const Config = defineConfig({
  ...sessionTitleLlmFields,
  targetWords: target,
  targetCjkCharacters: target,
  automaticEnabled: z.boolean().default(true),
})

/** The list of conversations shows it in place of a title that is markup. */
export const annotationTitleProjection: SessionProjection<string | null> = {
  name: 'desktopAnnotationTitle',
  version: 1,
  schema: z.string().nullable(),
  initial: () => null,
  follow(state, event) {
    // Other events leave the state alone; a title event replaces it, so a later good title clears
    // the old substitute.
    if (event.type !== 'session/title') return state
    // What a user typed stands, even if it looks like markup. Null means that the title itself is
    // to be shown.
    return event.data.source.kind === 'user' ? null : legacyAnnotationTitle(event.data.title)
  },
}

/** A model names each conversation after its first message; markup of the visual editor never becomes a name. */
export function apply(ctx: Context, { automaticEnabled, ...config }: ConfigOf<typeof Config>): void {
  // Registered before the switch is looked at, since old titles need covering up even where new
  // ones are not made.
  ctx.effect(() => ctx.sessionProjections.register(annotationTitleProjection), 'kvr-plugin-desktop: annotation titles')
  if (!automaticEnabled) return
  // The two lengths only shape the prompt; what remains is the configuration of the model call.
  const { targetWords, targetCjkCharacters, ...execution } = config
  const titler: Titler = {
    ctx,
    config: resolveSessionTitleLlmConfig(execution),
    system: systemPrompt(targetWords, targetCjkCharacters),
  }
  const provider: SessionTitleProvider = {
    id: name,
    automatic: 'first-prompt',
    generate: (request) => nameConversation(titler, request),
    // The summary is undefined for a message without annotations, and then folder references are
    // shortened instead.
    preview: (text) => summarizeAnnotationPrompt(text) ?? withFolderNames(text),
  }
  ctx.effect(() => ctx.sessionTitle.register(provider), 'kvr-plugin-desktop: session titles')
}

interface Titler {
  ctx: Context
  config: SessionTitleLlmConfig
  system: string
}

type Message = SessionTitleRequest['messages'][number]

const LONGEST_SUMMARY = 80
/** A title that speaks of these was made of markup. */
const MARKUP = /visual_annotation|visual_selection|visual_edit_check|component_source_context/

async function nameConversation(
  titler: Titler,
  { messages: [first], signal }: SessionTitleRequest,
): Promise<GeneratedSessionTitle> {
  if (!first) throw new Error('first-prompt title provider requires one human message')
  const summary = summarizeAnnotationPrompt(first.text)
  // There is no summary to fall back on here, so errors of the model are left to the caller.
  if (summary === undefined) return await askModel(titler, first, signal)

  // Made before the model is asked, so that each way of failing below has a title at hand.
  const fallback = { title: normalizeSessionTitle(summary, LONGEST_SUMMARY), messageSeqs: [first.seq] }
  const message = fitAnnotationTitleMessage({ seq: first.seq, text: summary }, titler.config.maxInputBytes)
  // Stands before the early return, so that a cancelled request rejects even when nothing would be
  // sent.
  signal.throwIfAborted()
  if (!message) return fallback
  try {
    const named = await askModel(titler, message, signal)
    return MARKUP.test(named.title) ? fallback : named
  } catch (error) {
    // An abort also surfaces as an error of the call; it is thrown on here, so it is neither
    // logged as a failure nor answered with the summary.
    signal.throwIfAborted()
    titler.ctx.logger.warn(`annotation title generation failed; keeping the instruction summary: ${messageOf(error)}`)
    return fallback
  }
}

/** The first words are the title until a model has a better one. */
function withFolderNames(text: string): string {
  // The replacement is a function because a dollar sign in a folder's name would have a special
  // meaning in a plain string.
  return findFolderReferences(text).reduce((rest, { words, name }) => rest.replace(words, () => name), text)
}

/** As much of the message as the model may be given; nothing when not even one character fits. */
export function fitAnnotationTitleMessage({ seq, text }: Message, maxInputBytes: number): Message | undefined {
  // Spreading splits by code point, so an emoji made of a surrogate pair is dropped whole and not
  // cut in half. An empty text skips the loop and gives undefined.
  for (const characters = [...text]; characters.length; characters.pop()) {
    const message = { seq, text: characters.join('') }
    // Measures the whole input, prompt and JSON escapes included: a quote costs two bytes.
    if (Buffer.byteLength(modelInput(message)) <= maxInputBytes) return message
  }
}

async function askModel({ ctx, config, system }: Titler, message: Message, signal: AbortSignal) {
  const messageSeqs = [message.seq]
  const { finish, blocks, model } = await executeSessionTitleLlm(ctx, config, { signal }, name, {
    system,
    input: modelInput(message),
    messageSeqs,
    selectReasoningEffort: ({ reasoningEfforts }) => reasoningEfforts[0],
  })
  // An answer that ran out of tokens may end in the middle of a word, so it is refused rather than
  // used.
  if (finish.kind !== 'stop' || blocks.some(({ type }) => type === 'tool-call')) {
    throw new Error('title output must finish with text only')
  }
  // Blocks that are not text contribute nothing.
  const text = blocks.flatMap((block) => (block.type === 'text' ? block.text : [])).join(' ')
  // Many endpoints hand on a model's thoughts as the beginning of its answer.
  const answer = text.replace(/^.*<\/think>/s, '')
  // The pattern above is greedy and lets the dot match line breaks, so it removes everything up to
  // the last closing tag.
  const lines = answer.split(/\r?\n/).map((line) => line.trim())
  const title = normalizeSessionTitle(withoutEmphasis(lines.find(Boolean) ?? ''))
  if (!title) throw new Error('title model produced no text')
  return { title, messageSeqs, model }
}

function modelInput(message: Message): string {
  // Used for measuring as well as for sending, so the byte limit applies to exactly this text.
  return `Generate the session title from this JSON array of human messages:\n${JSON.stringify([message])}`
}

/** Models like to answer in bold. */
function withoutEmphasis(line: string): string {
  // The same run of one to three stars has to open and close the line, with no space inside next
  // to it: **Tea** gives Tea. In **Tea** and **cake** the inner part contains the stars again, so
  // they belong to two words and the line stays.
  const [, stars = '', inner = ''] = /^(\*{1,3})(\S|\S.*\S)\1$/.exec(line) ?? []
  return inner && !inner.includes(stars) ? inner : line
}

function systemPrompt(targetWords: number, targetCjkCharacters: number): string {
  return [
    'Create a concise title for an AI coding-assistant session from the supplied human messages.',
    'Return only the title on one line in plain natural language, with no quotes, prefix, explanation, Markdown, XML, or terminal control codes. No code is allowed.',
    'Use the language of the messages.',
    `Aim for about ${targetWords} words in non-CJK languages or ${targetCjkCharacters} CJK characters.`,
    'If the messages give little to name, still return a short best-effort title, such as Greeting, instead of explaining.',
  ].join('\n')
}
