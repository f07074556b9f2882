import type { Context, LogExporter, LogRecord } from '@kestrove-ai/ravlin'
import { formatRecord } from '@kestrove-ai/ravlin'
import { DESKTOP_SETTINGS_NAMESPACE } from '../common/desktop-shell-contract.ts'
import type { LogFileSink } from './log-file-sink.ts'
import { shouldEmit } from './log-file-sink.ts'

const TITLE_FAILURE = /^session "[^"]*": automatic title generation failed: ([\s\S]+)$/

/** Brings what the host logs into the desktop's log files. */
export class FileExporter implements LogExporter {
  // What the host's formatter asks for. Up to which level records are wanted, `threshold` decides.
  readonly formatters = {}
  readonly maxLength = 10_240
  readonly levels = { default: 3 }

  readonly #sink: Pick<LogFileSink, 'write' | 'close'>
  #threshold: string

  constructor(sink: Pick<LogFileSink, 'write' | 'close'>, threshold = 'info') {
    this.#sink = sink
    this.#threshold = threshold
  }

  setThreshold(level: string): void {
    this.#threshold = level
  }

  export(record: LogRecord): void {
    const { type, name, ts } = record
    if (!shouldEmit(type, this.#threshold)) return
    const text = formatRecord(record, this)
    const body = name === 'session-title-service' ? titleFailure(text) : text
    this.#sink.write(type, `${localTimestamp(ts)} [${type[0]!.toUpperCase()}] [${name}] ${body}`)
  }

  close(): void {
    this.#sink.close()
  }
}

/** Takes the threshold from the desktop's settings, now and whenever they change. */
export function followLogLevel(host: Context, exporter: FileExporter): void {
  const follow = (ns: string) => {
    if (ns !== DESKTOP_SETTINGS_NAMESPACE) return
    const settings = host.get('settings')
    const isKnown = settings?.describe().some((row) => row.ns === ns)
    // `describe` would copy all values of the row, and with them the tasks.
    const level = isKnown && settings?.pageValues(ns).logLevel
    exporter.setThreshold(typeof level === 'string' ? level : 'info')
  }
  follow(DESKTOP_SETTINGS_NAMESPACE)
  host.on('settings/document-updated', follow)
}

export function localTimestamp(ts: number): string {
  const date = new Date(ts)
  const two = (part: number) => String(part).padStart(2, '0')
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(':')
  return `${day} ${time}.${String(date.getMilliseconds()).padStart(3, '0')}`
}

/** A conversation without a title is no trouble worth an English stack of lines: the work goes on without it. */
function titleFailure(text: string): string {
  const cause = TITLE_FAILURE.exec(text)?.[1]?.replace(/^Error:\s*/, '')
  if (cause === undefined) return text
  return `辅助任务：标题生成失败｜${cause === 'Connection error.' ? '服务连接失败' : cause}`
}
