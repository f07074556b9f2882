type LogType = 'error' | 'warn' | 'info' | 'debug'

export interface LogRecord {
  type: LogType
  name: string
  /** Epoch milliseconds. */
  ts: number
  content: unknown[]
}

export interface LogExporter {
  /** The longest text that `formatRecord` makes of one record. */
  maxLength?: number
  export(record: LogRecord): void
  close?(): void
}

export interface Logger {
  error(...content: unknown[]): void
  warn(...content: unknown[]): void
  info(...content: unknown[]): void
  debug(...content: unknown[]): void
  /** A logger of another name that writes to the same place. */
  named(name: string): Logger
  /** Sends every later record to `exporter` too; the answer takes it out again and closes it. */
  exporter(exporter: LogExporter): () => void
}

/** The text of one record, as an exporter writes it. */
export function formatRecord(record: LogRecord, exporter: Pick<LogExporter, 'maxLength'> = {}): string {
  const text = record.content.map(formatValue).join(' ')
  return text.slice(0, exporter.maxLength ?? text.length)
}

export class LogHub {
  readonly #exporters = new Set<LogExporter>()

  logger(name: string): Logger {
    const write =
      (type: LogType) =>
      (...content: unknown[]) =>
        this.#write({ type, name, ts: Date.now(), content })
    return {
      error: write('error'),
      warn: write('warn'),
      info: write('info'),
      debug: write('debug'),
      named: (other) => this.logger(other),
      exporter: (exporter) => {
        this.#exporters.add(exporter)
        return () => {
          if (this.#exporters.delete(exporter)) exporter.close?.()
        }
      },
    }
  }

  #write(record: LogRecord): void {
    // Until something takes the records, the serious ones must not vanish.
    if (!this.#exporters.size && (record.type === 'error' || record.type === 'warn')) {
      console[record.type](`[${record.name}]`, ...record.content)
    }
    for (const exporter of this.#exporters) {
      try {
        exporter.export(record)
      } catch (error) {
        // A full disk must not stop whoever logs.
        console.error('log exporter failed:', error)
      }
    }
  }
}

function formatValue(value: unknown): string {
  if (typeof value === 'string') return value
  if (value instanceof Error) {
    const text = value.stack ?? `${value.name}: ${value.message}`
    return value.cause === undefined ? text : `${text}\ncaused by ${formatValue(value.cause)}`
  }
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}
