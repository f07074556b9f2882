import type { Agent } from './agents.ts'

export interface PromptSection {
  name: string
  order: number
  text: string | ((agent: Agent) => string)
}

/** The service `systemPrompt`: what every agent is told before the conversation. */
export class SystemPrompt {
  readonly #parent: SystemPrompt | undefined
  readonly #sections = new Map<string, PromptSection>()

  constructor(parent?: SystemPrompt) {
    this.#parent = parent
  }

  /** The same sections, and more for one agent only. */
  extend(): SystemPrompt {
    return new SystemPrompt(this)
  }

  /**
   * Adds a section, in place of one that has the same name. Lower orders come first; a text function
   * runs for every request, and an empty text adds nothing.
   */
  section(section: PromptSection): () => void {
    this.#sections.set(section.name, section)
    return () => {
      if (this.#sections.get(section.name) === section) this.#sections.delete(section.name)
    }
  }

  assemble(agent: Agent): string {
    return [...this.#all().values()]
      .sort((one, other) => one.order - other.order)
      .map(({ text }) => (typeof text === 'string' ? text : text(agent)).trim())
      .filter(Boolean)
      .join('\n\n')
  }

  #all(): Map<string, PromptSection> {
    return new Map([...(this.#parent ? this.#parent.#all() : []), ...this.#sections])
  }
}

export const GENERAL: PromptSection = {
  name: 'general',
  order: 0,
  text: `You are an agent that works for the user on their own computer. Use your tools to find things out and to get the work done, instead of telling how it could be done. Look at a file before you change it, change only what the task needs, and check the result. Ask when something important is open that you cannot find out.

Answer in the language of the user. Be brief: say what you did and what you found, not every step.`,
}

export const SURROUNDINGS: PromptSection = {
  name: 'surroundings',
  order: 10_000,
  text: ({ session }) =>
    [
      `Working directory: ${session.header.cwd ?? 'none, paths are relative to the home directory'}`,
      `Operating system: ${{ darwin: 'macOS', linux: 'Linux', win32: 'Windows' }[process.platform as string] ?? process.platform}`,
      `Date: ${new Date().toLocaleDateString('sv')}`,
    ].join('\n'),
}
