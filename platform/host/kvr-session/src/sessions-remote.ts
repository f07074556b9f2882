/*
 * Offers sessions to pages as the remote `sessions`: calls that are checked against zod schemas,
 * and two streams, one for the list and one for a single conversation. The calls find or open a
 * session or its agent by id and hand the work on, so most of them also work on a session that was
 * closed meanwhile. Results of a prompt don't come back from the call but through the conversation
 * stream. Refusals that a page should tell apart are thrown as `RemoteError` with a code.
 */
import type {} from '@kestrove-ai/kvr-agent'
import { checked, IMAGE_LIMITS, RemoteError } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-attachments'
import type {} from '@kestrove-ai/kvr-connection'
import { createUserMessage } from '@kestrove-ai/kvr-llm'
import { stopActivity } from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { attachedPaths } from './attached-paths.ts'
import type { ContentPart, PromptInput, UserAnswer } from './contract.ts'
import { ConversationStream } from './conversation-stream.ts'
import { forkSession } from './fork-session.ts'
import { SessionListStream } from './session-list-stream.ts'
import type { ProjectionRegistry } from './session-projections.ts'
import { outputOf } from './tool-outputs.ts'

const text = z.string()
/**
 * All three may be missing: `{}` asks for a new session outside any workspace.
 */
const Create = z.object({ workspaceId: text.optional(), sessionId: text.optional(), agentPreset: text.optional() })
const Prompt: z.ZodType<PromptInput> = z.object({
  text,
  attachmentIds: z.array(text).optional(),
  attachedPaths: z.array(text).optional(),
})
const Fork = z.object({ sessionId: text, increaseTitle: z.boolean().optional() })
/**
 * `kind` selects the shape. The answers to a question may be null but not left out, and one
 * question can have several.
 */
const Answer: z.ZodType<UserAnswer> = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('approval'), decision: z.enum(['allowed-once', 'allowed-for-conversation', 'rejected']) }),
  z.object({ kind: z.literal('question'), answers: z.record(text, z.array(text)).nullable() }),
])

/** The remote `sessions`. */
export function offerSessions(ctx: Context, projections: ProjectionRegistry): void {
  const { sessions, agents, remotes } = ctx
  // Both streams are made once and shared by all who watch.
  const list = new SessionListStream(ctx, projections)
  const conversations = new ConversationStream(ctx)
  ctx.effect(() =>
    remotes.register(
      'sessions',
      {
        create: checked(z.tuple([Create]), (_call, input) => createSession(ctx, input)),
        rename: checked(z.tuple([text, text]), async (_call, id, title) =>
          ctx.sessionTitle.rename(await sessions.open(id), title),
        ),
        prompt: checked(z.tuple([text, Prompt]), async (_call, id, input) => {
          // The content comes first, so an empty message or a lost image is refused before the
          // agent is opened or anything is queued.
          const message = createUserMessage({ content: await contentOf(ctx, input), source: { kind: 'user' } })
          const agent = await agents.open(id)
          // Needs the session's cwd, which is known only once the agent is open.
          const attached = await attachedPaths(agent.session.header.cwd, input.attachedPaths)
          agent.followup({ ...message, ...(attached.length > 0 && { attached }) })
          // Once the page lets go of the text, it must be safe here.
          await sessions.flush(agent.session)
          // The same id stands in the logged message, and `takeBack` accepts it while the message
          // still waits.
          return { messageId: message.id }
        }),
        stop: checked(z.tuple([text]), (_call, id) => stop(ctx, id)),
        resume: checked(z.tuple([text]), async (_call, id) => (await agents.open(id)).resume()),
        takeBack: checked(z.tuple([text, text]), async (_call, id, messageId) =>
          (await agents.open(id)).inbox.remove(messageId),
        ),
        toolOutput: checked(z.tuple([text, text]), async (_call, id, callId) =>
          outputOf((await agents.open(id)).session.events, callId),
        ),
        answer: checked(z.tuple([text, text, Answer]), (_call, id, requestId, answer) =>
          ctx.get('userRequests')?.answer(id, requestId, answer),
        ),
        fork: checked(z.tuple([Fork]), async (_call, input) => (await forkSession(ctx, input)).id),
        refreshProjections: checked(z.tuple([text]), (_call, id) => projections.refresh(id)),
        search: checked(z.tuple([text]), ({ signal }, query) => ctx.sessionQuery.search(query, { signal })),
      },
      {
        list: (send) => list.watch(send),
        conversation: (send, id: string) => conversations.watch(send, id),
      },
    ),
  )
}

/** Ends the turn under way, or what still works for the conversation without one. */
async function stop(ctx: Context, id: string): Promise<void> {
  // Looks the agent up without opening it: a closed conversation has no turn to end.
  const agent = ctx.agents.get(id)
  // Read before `cancel`, which may change the status. Otherwise one call could end the turn and
  // the background work together.
  const hasTurn = agent?.status === 'running'
  // What waits is the user's to send, change or remove.
  agent?.cancel({ kind: 'user' }, { keepInbox: true })
  // While a turn runs, only that ends and background jobs go on. A second `stop` after it reaches
  // them.
  if (!hasTurn) await stopActivity(ctx, id)
}

async function contentOf({ attachments }: Context, { text, attachmentIds = [] }: PromptInput): Promise<ContentPart[]> {
  // Keeps the order of the ids. An id given twice counts as two images below.
  const images = await Promise.all(attachmentIds.map((id) => attachments.find(id)))
  const content = images.map((attachment): ContentPart => {
    if (!attachment)
      throw new RemoteError('session/attachments', 'An image is no longer there. Please attach it again.')
    return { type: 'image', attachment }
  })
  // A missing image has thrown above, so none is undefined here.
  const bytes = images.reduce((sum, image) => sum + image!.bytes, 0)
  // Exactly the maximum still passes, in number as in bytes.
  if (images.length > IMAGE_LIMITS.maxImagesPerMessage || bytes > IMAGE_LIMITS.maxMessageImageBytes) {
    throw new RemoteError('session/attachments', 'These are too many images for one message.')
  }
  // Only the test trims: " hi " is sent with its spaces, while " " beside an image leaves just the
  // image.
  if (text.trim()) content.push({ type: 'text', text })
  // Checked last, since images without text are a message too.
  if (!content.length) throw new RemoteError('session/empty-message', 'The message is empty.')
  return content
}

/** Answers the blank session that the page names, when it can be used as it is. One with a title is somebody's. */
async function createSession(
  ctx: Context,
  { workspaceId, sessionId, agentPreset }: z.infer<typeof Create>,
): Promise<string> {
  const workspace = workspaceId ? ctx.workspaceRegistry.list().find(({ id }) => id === workspaceId) : undefined
  if (workspaceId && !workspace) throw new RemoteError('workspace/not-found', 'This workspace no longer exists.')
  // An unknown id isn't an error; it leads to a new session. `find` reads the summary without
  // opening the log.
  const named = sessionId === undefined ? undefined : await ctx.sessions.find(sessionId)
  // Without a workspace both paths are undefined and match, so a blank session outside any
  // workspace can be used again too.
  const fits = named?.blank && named.title === null && named.header.cwd === workspace?.path
  // Without a wanted preset any will do; with one, it has to be the same.
  if (fits && (!agentPreset || named.header.agentPreset === agentPreset)) {
    return (await ctx.agents.open(named.header.id)).id
  }
  const { id } = (await ctx.agents.create({ meta: { cwd: workspace?.path, agentPreset } })).agent
  // Only a new session is attached; one that is used again returned above.
  await workspace?.attachSession(id)
  return id
}
