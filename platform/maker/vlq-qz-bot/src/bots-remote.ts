/*
 * Lets a page work with the user's bots: a set of methods and one watched list are registered
 * under the name `qzBots`. Calls that take arguments have them checked as a tuple and then go on
 * to the runtime or its market.
 */
import { checked } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import type { Bot } from './bots-file.ts'
import type { BotRuntime } from './runtime.ts'

/** A bot as the page shows it. */
export type ShownBot = Pick<Bot, 'id' | 'name' | 'description' | 'icon' | 'sessionId' | 'setup'>

const one = z.tuple([z.string().min(1)])
/**
 * The tuple is spread into `bots.add`, so its order must be that of the parameters there.
 */
const New = z.tuple([z.string().min(1), z.int(), z.string().optional()])
const Query = z.tuple([
  z.object({ pageNo: z.int().optional(), categoryCode: z.string().optional(), keyword: z.string().optional() }),
])

const text = z.string()
/**
 * A task's schedule is text for people here, such as `每周一 09:00`, and not the rule by which it
 * runs.
 */
const Publish = z.tuple([
  z.string().min(1),
  z.object({
    categoryId: text,
    intro: text,
    instructions: text,
    memories: z.array(text),
    tasks: z.array(z.object({ name: text, schedule: text, action: text })),
  }),
])

export function offerBots(ctx: Context, bots: BotRuntime): void {
  const shown = () => bots.list().map(showBot)
  const methods = {
    templates: () => bots.market().list(),
    categories: () => bots.market().remote.categories(),
    search: checked(Query, (_call, query) => bots.market().remote.search(query)),
    look: checked(one, (_call, id) => bots.look(id)),
    add: checked(New, async (_call, ...template) => showBot(await bots.add(...template))),
    recruit: checked(one, async (_call, id) => showBot(await bots.recruit(id))),
    publication: checked(one, (_call, id) => bots.publication(id)),
    publish: checked(Publish, (_call, id, wish) => bots.publish(id, wish)),
    remove: checked(one, (_call, id) => bots.remove(id)),
    converse: checked(one, (_call, id) => bots.converse(id)),
  }
  // The present list goes out first, so a page has something to show before anything changes.
  const list = (send: (bots: ShownBot[]) => void) => {
    send(shown())
    return bots.subscribe(() => send(shown()))
  }
  ctx.effect(() => ctx.remotes.register('qzBots', methods, { list }), 'bots: remote')
}

/** The rest is for the bot alone. */
function showBot({ id, name, description, icon, sessionId, setup }: Bot): ShownBot {
  // Fields are named one by one, so a new field of a bot stays back until it is added here.
  return { id, name, description, icon, sessionId, setup }
}
