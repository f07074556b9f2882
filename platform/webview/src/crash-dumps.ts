import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { app } from './app.ts'

/**
 * Keeps what is left of a crash in the folder for it, on this machine only, as minidumps: the browser writes those of
 * its processes anyway. When the main process fails for good, Node leaves a report, and the next start makes a dump of
 * it that names the process and holds the report with `extra`.
 */
export function startCrashDumps({ extra = {} }: { extra?: Record<string, string> } = {}) {
  const directory = app.path('crashDumps')
  const extraFile = path.join(directory, 'extra.json')
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(directory).filter((entry) => /^report\..*\.json$/.test(entry))) {
    const file = path.join(directory, name)
    try {
      const report = JSON.parse(readFileSync(file, 'utf8'), withoutEnvironment)
      const dump = minidump(report, { extra: JSON.parse(readFileSync(extraFile, 'utf8')), report })
      writeFileSync(path.join(directory, `${crypto.randomUUID()}.dmp`), dump, { mode: 0o600 })
    } catch {
      // It was cut off, and tells nothing.
    }
    rmSync(file, { force: true })
  }
  writeFileSync(extraFile, JSON.stringify(extra), { mode: 0o600 })
  // The environment may hold secrets.
  Object.assign(process.report, { directory, compact: true, excludeEnv: true, reportOnFatalError: true })
}

/** Node leaves it out for the main thread alone: what it says of workers has all of it. */
const withoutEnvironment = (key: string, value: unknown) => (key === 'environmentVariables' ? undefined : value)

const MISC_INFO = 15
const COMMENT = 10

/** The published format: a header, a directory of streams, and the streams, here two. */
function minidump(
  { header }: { header: { processId: number; dumpEventTimeStamp: string } },
  comment: unknown,
): Buffer<ArrayBuffer> {
  const text = Buffer.from(`${JSON.stringify(comment)}\0`)
  const hasProcessId = 1
  const misc = words(24, hasProcessId, header.processId, 0, 0, 0)
  const directory = 32
  const streams = directory + 24
  return Buffer.concat([
    Buffer.from('MDMP'),
    words(0xa793, 2, directory, 0, Math.floor(Number(header.dumpEventTimeStamp) / 1000), 0, 0),
    words(MISC_INFO, misc.length, streams, COMMENT, text.length, streams + misc.length),
    misc,
    text,
  ])
}

function words(...values: number[]): Buffer {
  const bytes = Buffer.alloc(values.length * 4)
  for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, index * 4)
  return bytes
}
