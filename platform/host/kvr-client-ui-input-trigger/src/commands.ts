import type { InputSource } from './client.tsx'

/** What a command of the composer does, and in which conversations there is one. */
export interface Command {
  available(sessionId: string): boolean
  run(sessionId: string): void
}

export interface CommandUi {
  /** Gives the command of this name its action: the user types it after a slash, or picks it from the menu. */
  decorate(name: string, command: Command): () => void
}

export function createCommands(): { commandUi: CommandUi; source: InputSource } {
  const commands = new Map<string, Command>()
  return {
    commandUi: {
      decorate(name, command) {
        if (commands.has(name)) throw new Error(`the command ${name} has an action already`)
        commands.set(name, command)
        return () => {
          if (commands.get(name) === command) commands.delete(name)
        }
      },
    },
    source: {
      trigger: '/',
      name: 'commands',
      candidates: ({ sessionId }, { query }) =>
        [...commands]
          .filter(([name, command]) => name.startsWith(query) && command.available(sessionId))
          .map(([name]) => ({ name, value: name })),
      onPick({ session, candidate, span }) {
        // What was typed to call it does not stay in the message.
        session.scope.bail('slash/input-insert-reference', { span, reference: { clipboardText: '' } })
        commands.get(candidate.value)?.run(session.sessionId)
        return 'handled'
      },
    },
  }
}
