import { readFile } from 'node:fs/promises'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type {} from '@kestrove-ai/kvr-launch-environment'
import type { Context } from '@kestrove-ai/ravlin'
import { setAside } from 'durable-files'

const ENVIRONMENT = 'env:'

/** The reference of a secret that an environment variable may give. */
export function environmentCredential(variable: string): string {
  return `${ENVIRONMENT}${variable}`
}

/**
 * The service `credentials`: secrets by reference. They are kept in one private file of the host's
 * home, which other hosts of the same home read too, and never in the settings document.
 */
export class Credentials {
  readonly #ctx: Context
  readonly #file: string

  constructor(ctx: Context, file: string) {
    this.#ctx = ctx
    this.#file = file
  }

  /** A kept secret wins over the environment. */
  async resolve(reference: string): Promise<{ value: string } | undefined> {
    const value = (await this.#read()).get(reference) || this.#fromEnvironment(reference)
    return value ? { value } : undefined
  }

  async describe(reference: string): Promise<{ configured: boolean }> {
    return { configured: (await this.resolve(reference)) !== undefined }
  }

  store(reference: string, value: string): Promise<void> {
    return this.#change(reference, (secrets) => secrets.set(reference, value))
  }

  remove(reference: string): Promise<void> {
    return this.#change(reference, (secrets) => secrets.delete(reference))
  }

  async #change(reference: string, apply: (secrets: Map<string, string>) => void): Promise<void> {
    await withFileLock(this.#file, async () => {
      const secrets = await this.#read()
      apply(secrets)
      const text = `${JSON.stringify(Object.fromEntries(secrets), null, 2)}\n`
      await writeFileAtomic(this.#file, text, { mode: 0o600, dirMode: 0o700 })
    })
    this.#ctx.emit('credentials/record-updated', reference)
    this.#ctx.emit('credentials/reference-updated', reference)
  }

  async #read(): Promise<Map<string, string>> {
    let text: string
    try {
      text = await readFile(this.#file, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new Map()
      throw error
    }
    const { secrets, isWhole } = readSecrets(text)
    // Without them the user can still enter new ones.
    if (!isWhole) setAside(this.#file)
    return secrets
  }

  #fromEnvironment(reference: string): string | undefined {
    if (!reference.startsWith(ENVIRONMENT)) return undefined
    const variable = reference.slice(ENVIRONMENT.length)
    const launch = this.#ctx.get('launchEnvironment')
    return (launch ? launch.get(variable)?.value : process.env[variable])?.trim()
  }
}

function readSecrets(text: string): { secrets: Map<string, string>; isWhole: boolean } {
  try {
    const entries = Object.entries(JSON.parse(text))
    const secrets = entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string')
    return { secrets: new Map(secrets), isWhole: secrets.length === entries.length }
  } catch {
    return { secrets: new Map(), isWhole: false }
  }
}
