/*
 * Builds the ZIP archive of a session's log as a chain of generators. Entries come from the host's
 * export, diagnostics are inserted after each log, and the packer compresses them piece by piece.
 * Nothing moves until the reader asks for the next bytes, so an archive that nobody reads on costs
 * no further work. The abort signal is passed to the export and checked again after the waits in
 * between.
 */
import { setImmediate as turn } from 'node:timers/promises'
import {
  SESSION_LOG_FILE_NAME,
  type SessionLogEntry,
  sessionLogEntries,
  sessionLogSources,
} from '@kestrove-ai/kvr-session-log-export'
import type { Context } from '@kestrove-ai/ravlin'
import { Zip, ZipDeflate } from 'fflate'
import {
  VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES,
  VELQUARIN_REQUEST_IMAGE_POLICY,
} from 'kvr-plugin-velquarin-provider/contracts'
import { SEGMENT_BYTES, type SessionRequestDiagnostics } from './session-request-diagnostics.ts'

/**
 * Counted in UTF-16 units, each at most three bytes in UTF-8. A full piece can thus reach 98,304
 * bytes, which is then cut into 65,536 and 32,768.
 */
const MAX_TEXT_PIECE = 32_768
const MAX_PIECE_BYTES = 65_536
const LINE_FEED = 0x0a

/**
 * A session's log with how its requests to models fared, as a ZIP archive that is made while it is read. Nothing for a
 * session that is not stored.
 */
export async function exportSessionLogWithDiagnostics(
  ctx: Context,
  diagnostics: SessionRequestDiagnostics,
  sessionId: string,
  includeDescendants: boolean,
  signal: AbortSignal,
): Promise<AsyncIterable<Uint8Array> | undefined> {
  const sources = sessionLogSources(ctx)
  if (!sources) throw new Error('Session export unavailable')
  const entries = sessionLogEntries(sources, sessionId, { includeDescendants, signal })
  // Taken ahead of the rest, since an empty export is the sign of an unknown session and the
  // caller must know before it sends headers. It is handed on below so that it isn't lost.
  const first = await entries.next()
  signal.throwIfAborted()
  if (first.done) return undefined
  return streamDiagnosticZip(withDiagnostics(first, { entries, diagnostics, signal }))
}

/** Packs one entry after the other, as fast as somebody reads, and lets others have their turn meanwhile. */
export async function* streamDiagnosticZip(entries: AsyncIterable<SessionLogEntry>): AsyncGenerator<Uint8Array> {
  const ready: Uint8Array[] = []
  // Called during `push` and `end`, which can't yield by themselves. The output waits in `ready`
  // until the loop passes it on.
  const zip = new Zip((error, bytes) => {
    if (error) throw error
    ready.push(bytes)
  })
  for await (const entry of entries) {
    const member = new ZipDeflate(entry.path, { level: 6 })
    zip.add(member)
    for (const piece of piecesOf(entry)) {
      member.push(piece)
      yield* ready.splice(0)
      // Compression runs on the main thread, so without this pause a long log would hold up
      // everything else in the process.
      await turn()
    }
    // The empty last piece closes the member. It is needed even for an entry without content,
    // which yields no pieces at all.
    member.push(new Uint8Array(), true)
    yield* ready.splice(0)
  }
  // Writes the archive's directory, without which it can't be opened.
  zip.end()
  yield* ready
}

function* piecesOf(entry: SessionLogEntry): Generator<Uint8Array> {
  const blocks = 'data' in entry ? [entry.data] : encoded(entry.content)
  for (const block of blocks) {
    for (let start = 0; start < block.length; start += MAX_PIECE_BYTES) {
      yield block.subarray(start, start + MAX_PIECE_BYTES)
    }
  }
}

/** Never the whole log at once, and no character in two halves. */
function* encoded(text: string): Generator<Uint8Array> {
  for (let start = 0, end: number; start < text.length; start = end) {
    end = start + MAX_TEXT_PIECE
    // A high surrogate at the end would be parted from its other half, and both would be encoded
    // as replacement characters. With "-" followed by many "𝄞", the unit at 32,767 is such a half,
    // so the first piece ends before it and the next begins with it. Past the end of the text
    // `charAt` gives an empty string, and nothing is moved.
    if (/[\ud800-\udbff]/.test(text.charAt(end - 1))) end -= 1
    yield Buffer.from(text.slice(start, end))
  }
}

/** What is known of the requests stands beside each log. */
async function* withDiagnostics(
  first: IteratorResult<SessionLogEntry>,
  {
    entries,
    diagnostics,
    signal,
  }: {
    entries: AsyncIterator<SessionLogEntry>
    diagnostics: SessionRequestDiagnostics
    signal: AbortSignal
  },
): AsyncGenerator<SessionLogEntry> {
  for (let next = first; !next.done; next = await entries.next()) {
    const entry = next.value
    yield entry
    // Descendants have logs of their own, and each one that is exported gets its own diagnostics
    // folder. Other entries pass through unchanged.
    if (!entry.path.endsWith(SESSION_LOG_FILE_NAME)) continue
    // The first line of a log is its header, and the id there says whose requests to look up.
    const { id }: { id?: unknown } = JSON.parse(firstLineOf(entry))
    if (typeof id !== 'string') throw new Error('Session header missing identity')
    const { content, ...snapshot } = await diagnostics.snapshot(id)
    signal.throwIfAborted()
    // Replaces the file name at the end of the path, so the folder lands beside the log it belongs
    // to.
    const folder = `${entry.path.slice(0, -SESSION_LOG_FILE_NAME.length)}diagnostics/`
    yield { path: `${folder}request-observations.jsonl`, content }
    yield { path: `${folder}image-policy.json`, content: `${JSON.stringify(imagePolicy(id, snapshot), null, 2)}\n` }
  }
}

function firstLineOf(entry: SessionLogEntry): string {
  if ('content' in entry) return entry.content.split('\n', 1)[0]!
  // Only the first line is decoded, not the whole log. Without a line feed the index is -1, and
  // `undefined` takes everything to the end.
  const end = entry.data.indexOf(LINE_FEED)
  return new TextDecoder().decode(entry.data.subarray(0, end < 0 ? undefined : end))
}

/** Tells the reader of a log why a model did not see an image. */
function imagePolicy(sessionId: string, diagnostics: unknown) {
  // The time, the session and its diagnostics differ between exports; the rest is the same in
  // each.
  return {
    schema: 1,
    exportedAt: new Date().toISOString(),
    sessionId,
    policy: VELQUARIN_REQUEST_IMAGE_POLICY,
    observationTargetBase64Bytes: VELQUARIN_IMAGE_OBSERVATION_TARGET_BYTES,
    observationTargetIsHardLimit: false,
    singleImageTargetIsHardLimit: false,
    requestPreview: {
      qualityLadder: [85, 75, 60],
      opaque: 'jpeg',
      transparent: 'webp',
      onTargetMiss: 'keep-smallest-at-target-dimensions',
    },
    historyPolicy: 'native-20MiB-offload; no additional 4MiB history eviction',
    originalAttachmentsPreserved: true,
    retention: { maxSegmentBytes: SEGMENT_BYTES, segments: 2 },
    diagnostics,
    timingBoundary:
      'client middleware: preparationMs is local image/cache preparation; streamFirstContentMs includes adapter encoding, upload and upstream wait',
  }
}
