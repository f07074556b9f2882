/** What every terminal says at the end of its greeting, whatever its shell. */
export const WELCOME_COMMANDS = [
  'kvr --dump-config',
  'kvr plugin add <third-party-plugin>',
  'kvr plugin remove <third-party-plugin>',
  'kvr plugin update',
]
export const WELCOME_RESTART = 'Restart Velquarin after plugin changes.'

/** One generated file, named from the terminal's state directory. */
export interface TerminalScript {
  name: string
  text: string
  mode: number
}
