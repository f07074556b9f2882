/** Anything that turns a raw value into a checked one, or throws. */
export interface Parser<T> {
  parse(value: unknown): T
}

/** A configuration field that follows the settings document while the plugin runs. */
export interface Live<T> {
  get(): T
}

interface LiveField<T> extends LiveOptions {
  live: Parser<T>
}

interface LiveOptions {
  /** Only the plugin reads it: what it keeps there may be long, and pages are told of each change. */
  ofHost?: boolean
}

type Fields = Record<string, Parser<unknown> | LiveField<unknown>>

export type ConfigOf<S> =
  S extends ConfigSchema<infer F>
    ? { [K in keyof F]: F[K] extends LiveField<infer T> ? Live<T> : F[K] extends Parser<infer T> ? T : never }
    : never

/** Marks one field of `defineConfig` as live: the plugin reads it with `get()` each time. */
export function live<T>(parser: Parser<T>, options: LiveOptions = {}): LiveField<T> {
  return { live: parser, ...options }
}

export function defineConfig<F extends Fields>(fields: F): ConfigSchema<F> {
  return new ConfigSchema(fields)
}

export class ConfigSchema<F extends Fields> {
  readonly fields: F

  constructor(fields: F) {
    this.fields = fields
  }

  /** The names of the fields that no page is told of. */
  get ofHost(): string[] {
    return Object.entries(this.fields).flatMap(([key, field]) => ('ofHost' in field && field.ofHost ? [key] : []))
  }

  /** A checked configuration, and the way to bring later values to its live fields. */
  bind(raw: unknown): { config: ConfigOf<ConfigSchema<F>>; follow: (next: unknown) => boolean } {
    let values = this.read(raw)
    const config = Object.fromEntries(
      Object.entries(this.fields).map(([key, field]) => [
        key,
        'live' in field ? { get: () => values[key] } : values[key],
      ]),
    ) as ConfigOf<ConfigSchema<F>>
    return {
      config,
      follow: (next) => {
        const read = this.read(next)
        const fixedChanged = Object.entries(this.fields).some(
          ([key, field]) => !('live' in field) && !same(read[key], values[key]),
        )
        if (fixedChanged) return false
        values = read
        return true
      },
    }
  }

  /** The plain values of a configuration, defaults included; fails when a field refuses its value. */
  read(raw: unknown): Record<string, unknown> {
    const source = typeof raw === 'object' && raw !== null ? (raw as Record<string, unknown>) : {}
    return Object.fromEntries(
      Object.entries(this.fields).map(([key, field]) => {
        try {
          return [key, ('live' in field ? field.live : field).parse(source[key])]
        } catch (error) {
          throw new Error(`invalid configuration field ${key}: ${problemOf(error)}`, { cause: error })
        }
      }),
    )
  }
}

/** Schema libraries list their findings in `issues`; their message is that list in a form for programs. */
function problemOf(error: unknown): string {
  const { issues } = error as { issues?: readonly { path: readonly PropertyKey[]; message: string }[] }
  if (Array.isArray(issues))
    return issues.map(({ path, message }) => [...path, message].map(String).join(': ')).join('; ')
  return error instanceof Error ? error.message : String(error)
}

function same(left: unknown, right: unknown): boolean {
  return left === right || JSON.stringify(left) === JSON.stringify(right)
}
