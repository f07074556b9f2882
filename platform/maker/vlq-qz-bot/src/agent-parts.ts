import { defineTool, textOutput } from '@kestrove-ai/kvr-tools'
import type { Bot } from './bots-file.ts'
import type { BotRuntime } from './runtime.ts'

/** What a bot's agent is told of itself. Other agents hear nothing. */
export function botSection(bots: BotRuntime) {
  return {
    name: 'bot',
    order: 5,
    text: (agent: Parameters<BotRuntime['ofAgent']>[0]) => {
      const bot = bots.ofAgent(agent)
      return bot ? describe(bot) : ''
    },
  }
}

/** With which a bot keeps what it should know in every conversation. */
export function rememberTool(bots: BotRuntime) {
  return defineTool({
    name: 'bot_remember',
    description: 'Add one short note to your own memory. You will read it before every answer from now on.',
    parameters: { note: { type: 'string', required: true, description: 'The note.' } },
    output: textOutput,
    allows: (agent) => bots.ofAgent(agent) !== undefined,
    execute: async ({ note }, { agent }) => {
      const bot = agent && bots.ofAgent(agent)
      if (!bot) throw new Error('Only a bot has a memory of its own.')
      await bots.remember(bot.id, note)
      return 'Remembered.'
    },
  })
}

function describe({ name, instructions, memories, skills }: Bot): string {
  const parts = [`You are the bot "${name}".`, instructions]
  if (skills.length) parts.push(`Your skills:\n${skills.map(describeSkill).join('\n')}`)
  const notes = whatFits(memories).map((note) => `- ${note}`)
  if (notes.length) parts.push(`Your memory:\n${notes.join('\n')}`)
  return parts.join('\n\n')
}

/** In bytes, which every request carries beside the conversation. A task may add a note each hour, for years. */
const MOST_MEMORY = 32 * 1024
/** The market lets a bot bring so many, and they say how it works. */
const FIRST_NOTES = 20

/** The first notes and the latest, in their order. */
function whatFits(notes: readonly string[]): readonly string[] {
  const told = new Set<string>()
  let room = MOST_MEMORY
  for (const note of [...notes.slice(0, FIRST_NOTES), ...notes.slice(FIRST_NOTES).reverse()]) {
    const size = Buffer.byteLength(note)
    if (size > room) continue
    room -= size
    told.add(note)
  }
  return notes.filter((note) => told.has(note))
}

function describeSkill({ name, description, skillName, content }: Bot['skills'][number]): string {
  const loaded = skillName ? ` (load it with the skill tool as "${skillName}")` : ''
  return `- ${name}${loaded}: ${description}${content ? `\n${content}` : ''}`
}
