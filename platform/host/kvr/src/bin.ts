#!/usr/bin/env node
import { parseArgs } from 'node:util'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import manifest from '../package.json' with { type: 'json' }
import { runPluginCommand } from './plugin-command.ts'
import { composedRows, openProfile } from './profile.ts'
import { runWeb } from './web.ts'

const HELP = `Usage: kvr <command> [--profile <name>]

  web [--port <number>]        start the host for a browser and print its address
  plugin add <package>…        add plugin packages to the profile
  plugin remove <package>…     remove them
  plugin install, update …     bring the profile's packages up to date
  --dump-config                print the composed plugin rows
  --help, --version

Without --profile, commands work on the profile "web".
`

/** The host's command line, as it stands in the process's arguments. Leaves the outcome in the exit code. */
export async function runCli({ allowDesktopProfile = false } = {}): Promise<void> {
  try {
    // Setting the exit code instead of calling `process.exit` lets pending output be written
    // before the process ends.
    process.exitCode = await run(process.argv.slice(2), allowDesktopProfile)
  } catch (error) {
    // Some messages may carry the prefix already; it is added only where it is absent, so it is
    // not printed twice.
    const message = error instanceof Error ? error.message : String(error)
    process.stderr.write(`${message.startsWith('kvr: ') ? '' : 'kvr: '}${message}\n`)
    process.exitCode = 1
  }
}

async function run(given: string[], allowDesktopProfile: boolean): Promise<number> {
  const { profile = 'web', args } = takeProfile(given)
  // Without a command the help is printed, with exit code 0.
  const [command = '--help', ...rest] = args
  // Checked before the command is looked at, so even `--help` is refused for this profile unless
  // the caller allows it.
  if (profile === 'desktop' && !allowDesktopProfile) {
    throw new Error('the profile "desktop" belongs to the desktop application; use the terminal that it opens')
  }
  // Opened on demand: help, version and unknown commands work without a usable profile.
  const open = () => openProfile(profile, resolveKvrHome())
  switch (command) {
    case 'web':
      return runWeb(open(), rest)
    case 'plugin':
      return runPluginCommand(open().dir, rest)
    case '--dump-config':
      process.stdout.write(`${JSON.stringify(composedRows(open()), null, 2)}\n`)
      return 0
    case '--version':
    case '-V':
      process.stdout.write(`${manifest.version}\n`)
      return 0
    case '--help':
    case '-h':
      process.stdout.write(HELP)
      return 0
    default:
      process.stderr.write(`kvr: unknown command ${command}\n\n${HELP}`)
      // 2 marks a command that does not exist, while errors thrown by a known one end with 1.
      return 2
  }
}

/** The option may stand anywhere, also among the arguments of a command. */
function takeProfile(given: string[]): { profile?: string; args: string[] } {
  // Only `--profile` is declared. `strict: false` lets the options of the commands, such as
  // `--port`, pass unknown, and the tokens tell where each argument stood.
  const options = { profile: { type: 'string' } } as const
  const { tokens } = parseArgs({ args: given, options, strict: false, tokens: true })
  const found = tokens.flatMap((token) => (token.kind === 'option' && token.name === 'profile' ? [token] : []))
  // A set, so the same name given twice is accepted and two different names are not. A last
  // `--profile` with nothing behind it has the value undefined.
  const names = new Set(found.map((token) => token.value))
  if (names.has(undefined)) throw new Error('--profile needs a name')
  if (names.size > 1) throw new Error('more than one profile is named')
  // `--profile=a` takes one place and `--profile a` two. For `plugin --profile a add x` the places
  // 1 and 2 are dropped, which leaves `plugin add x`.
  const used = new Set(found.flatMap(({ index, inlineValue }) => (inlineValue ? [index] : [index, index + 1])))
  return { profile: [...names][0], args: given.filter((_text, index) => !used.has(index)) }
}

// Runs only when this module is the program itself, so another one can import `runCli` and call it
// with its own options.
if (import.meta.main) await runCli()
