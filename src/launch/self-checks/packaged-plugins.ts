/*
 * Checks that the packages a release carries can be found, and that the bot and knowledge plugins
 * among them can be imported. Finding is cheap and covers the whole list; importing runs a
 * package's code and so also meets modules that are missing further down. The checks throw at the
 * first package that fails.
 */
import { existsSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { packagedDependencyPath } from '../../profiles/packages/archive-paths.ts'
import { importWith, smokeFailure } from './smoke-failure.ts'

const BOT = '@velquarin/vlq-qz-bot'
const KNOWLEDGE = 'kvr-plugin-knowledge'

const SHIPPED = [
  '@kestrove-ai/kvr/package.json',
  'kvr-plugin-browser',
  BOT,
  `${BOT}/client`,
  'kvr-plugin-velquarin-ui',
  'kvr-plugin-velquarin-capability',
  KNOWLEDGE,
  'pnpm',
]

export function smokeShippedPackages(): void {
  for (const name of SHIPPED) if (!isInstalled(name)) throw smokeFailure(`could not resolve ${name}`)
}

/** The bots' entry loads their host only when it is needed, so that is tried as well. */
export async function smokeBundledBotHost(): Promise<void> {
  const noEntry = (cause?: unknown) => new Error('Could not import the built-in QZ BOT entry', { cause })
  // The entry is tried before the host, so the message tells which of the two is broken.
  await importWith(BOT, ['apply'], noEntry)
  const noHost = (cause?: unknown) => new Error('Could not import the built-in QZ BOT host and its modules', { cause })
  const host = packagedDependencyPath(import.meta.url, `${BOT}/index.js`)
  // A module specifier has to be a URL here, because a Windows path would have its drive letter
  // read as a URL scheme.
  await importWith(pathToFileURL(host).href, ['apply', 'createRuntime'], noHost)
}

export async function smokeKnowledgeHost(): Promise<void> {
  const failure = (cause?: unknown) => smokeFailure('could not import the packaged knowledge plugin host', cause)
  await importWith(KNOWLEDGE, ['apply'], failure)
}

/** An export map answers for files too that are not there. */
function isInstalled(name: string): boolean {
  try {
    // A name that cannot be resolved throws and ends as false, just like a resolved file that is
    // absent.
    return existsSync(fileURLToPath(import.meta.resolve(name)))
  } catch {
    return false
  }
}
