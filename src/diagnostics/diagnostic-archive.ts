/*
 * Packs run records, crash dumps and logs into one zip in the user's data folder. The evidence is
 * first looked up, then read within a budget of bytes, masked and compressed; what was cut or
 * failed to be read is noted in `about.json`, which therefore has to come last. All of it runs
 * synchronously. The archive grows under a temporary name and gets its final one when it is
 * complete, after surplus older archives have been removed.
 */
import { closeSync, fsyncSync, lstatSync, openSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { cpus, freemem, release, totalmem, version } from 'node:os'
import path from 'node:path'
import { moveOverSync } from 'durable-files'
import { Zip, ZipDeflate } from 'fflate'
import { messageOf } from '../common/message-of.ts'
import { makePrivateFolder, PRIVATE_FILE } from '../common/private-file.ts'
import { inUserData } from '../common/user-data.ts'
import { DIAGNOSTIC_EXPORT_TIMEOUT_MS } from './diagnostic-export.ts'
import { memoryWithoutSecrets, readEnd, textWithoutSecrets } from './evidence-content.ts'

export interface DiagnosticArchiveInput {
  logsDir: string
  userDataDir: string
  appVersion: string
  /** Of the files together, as they are on the disk. */
  maxEvidenceBytes: number
  /** The newest lines of the interaction log may be missing. */
  interactionFlushTimedOut: boolean
  crashDumpsDir?: string
  runStatePath?: string
  lifecycleEvidencePath?: string
}

/**
 * Counts the archive that is about to be written.
 */
const KEPT_ARCHIVES = 5
const ARCHIVE_NAME = /^velquarin-diagnostics-.*\.zip$/
const UNFINISHED_NAME = /^\.velquarin-diagnostics-.*\.tmp$/
const LOG_NAME = /^kvr-.*\.log$/
const DUMP_NAME = /\.dmp$/

/** Packs what the application has noted of its last days, without secrets. Answers the file. */
export function writeDiagnosticArchive(input: DiagnosticArchiveInput): string {
  const folder = inUserData(input.userDataDir, 'diagnosticArchives')
  makePrivateFolder(folder, 'kvr-plugin-desktop: diagnostic archives need a folder of their own')
  removeFormer(folder)
  // Windows allows no colons in file names. What is left of the UTC time still sorts by name as it
  // does by age, which `removeFormer` relies on.
  const name = `velquarin-diagnostics-${new Date().toISOString().replaceAll(':', '')}.zip`
  const archive = path.join(folder, name)
  const unfinished = path.join(folder, `.${name}.tmp`)
  // With 'wx' the call fails if the file exists, so two exports can't write into the same one.
  const descriptor = openSync(unfinished, 'wx', PRIVATE_FILE)
  try {
    pack(input, (bytes) => writeFileSync(descriptor, bytes))
    // Has to come before the move: otherwise a loss of power could leave the final name on a file
    // without all its bytes.
    fsyncSync(descriptor)
    moveOverSync(unfinished, archive)
  } finally {
    closeSync(descriptor)
    // Takes away the partial file after a failure. After a successful move nothing has this name
    // any more, which `force` lets pass.
    rmSync(unfinished, { force: true })
  }
  return archive
}

/** Every failed start writes one, and somebody may be at the same time. */
function removeFormer(folder: string): void {
  const names = readdirSync(folder)
  // The end of the slice is -4, which spares the four newest names and leaves room for the new
  // archive: of six the two oldest go, of four or fewer none.
  const surplus = names
    .filter((name) => ARCHIVE_NAME.test(name))
    .sort()
    .slice(0, 1 - KEPT_ARCHIVES)
  const abandoned = names
    .filter((name) => UNFINISHED_NAME.test(name))
    .filter((name) => {
      // The file may have been renamed or removed since the listing. One that changed within the
      // time an export may take could still be growing, so it stays.
      const found = lstatSync(path.join(folder, name), { throwIfNoEntry: false })
      return found && found.mtimeMs < Date.now() - DIAGNOSTIC_EXPORT_TIMEOUT_MS
    })
  for (const name of [...surplus, ...abandoned]) rmSync(path.join(folder, name), { force: true })
}

interface Evidence {
  /** In the archive. */
  name: string
  file: string
  size: number
  time: number
  /** A process's memory, of which a part is worth nothing. */
  memory?: boolean
}

function pack(input: DiagnosticArchiveInput, write: (bytes: Uint8Array) => void): void {
  const zip = new Zip((error, bytes) => {
    if (error) throw error
    write(bytes)
  })
  const add = (name: string, content: Uint8Array[]) => {
    const member = new ZipDeflate(name, { level: 6 })
    zip.add(member)
    for (const bytes of content) member.push(bytes)
    // The empty last push ends the member, even if `content` held nothing.
    member.push(new Uint8Array(), true)
  }
  const incomplete: { name: string; bytes?: number; kept: number; reason?: string }[] = []
  let room = input.maxEvidenceBytes
  const addAll = (evidence: Evidence[], share: number) => {
    // `left` is what this group may still use, `room` what the whole archive may. Both count bytes
    // read from the disk, not compressed ones.
    let left = share
    for (const { name, file, size, memory } of evidence) {
      // With 100 bytes left, a log of 300 keeps its last 100, while a dump of 300 is left out
      // whole.
      const kept = memory && size > left ? 0 : Math.min(size, left)
      if (kept < size) incomplete.push({ name, bytes: size, kept })
      // An empty file ends here too, without a note in `incomplete`, since nothing of it was cut.
      if (kept === 0) continue
      let content: Uint8Array[]
      try {
        // Content is read and masked in full before `add`, so a failure leaves no half-written
        // member in the zip.
        const bytes = readEnd(file, kept)
        content = memory ? [memoryWithoutSecrets(bytes)] : [...textWithoutSecrets(bytes, kept < size)]
      } catch (error) {
        incomplete.push({ name, bytes: size, kept: 0, reason: messageOf(error) })
        // Skips the subtraction below: a file that can't be read takes no room from the others.
        continue
      }
      add(name, content)
      left -= kept
      room -= kept
    }
  }
  const { logs, dumps, records } = findEvidence(input, (name, error) =>
    incomplete.push({ name, kept: 0, reason: messageOf(error) }),
  )
  // The order decides who gets the room. With a budget of 100 and records of 2, dumps may use 49,
  // and logs get the other 49 plus whatever the dumps did not need.
  addAll(records, room)
  addAll(dumps, Math.floor(room / 2))
  addAll(logs, room)
  add('about.json', [Buffer.from(`${JSON.stringify(about(input, incomplete), null, 2)}\n`)])
  zip.end()
}

function about({ appVersion, interactionFlushTimedOut }: DiagnosticArchiveInput, incomplete: unknown[]) {
  const { platform, arch } = process
  const processors = cpus()
  const mebibytes = (bytes: number) => Math.round(bytes / 2 ** 20)
  return {
    appVersion,
    createdAt: new Date(),
    system: { platform, arch, release: release(), version: version() },
    processor: { model: processors[0]?.model, count: processors.length },
    memory: { totalMiB: mebibytes(totalmem()), freeMiB: mebibytes(freemem()) },
    node: process.version,
    interactionFlushTimedOut,
    incomplete,
  }
}

/** The newest first, of every kind. A folder that can't be read, as one that another user has made, hides no other. */
function findEvidence(
  { logsDir, userDataDir, crashDumpsDir, ...input }: DiagnosticArchiveInput,
  unreadable: (place: string, error: unknown) => void,
) {
  const evidenceIn = (folder: string, place: string, isEvidence: (name: string) => boolean) => {
    try {
      return filesIn(folder, place, isEvidence)
    } catch (error) {
      unreadable(place, error)
      return []
    }
  }
  // Lists the folder of each record for that single name, so that records pass the same checks as
  // other evidence and a missing one is simply absent.
  const records = [input.runStatePath, input.lifecycleEvidencePath].flatMap((file) => {
    if (!file) return []
    return evidenceIn(path.dirname(file), path.basename(path.dirname(file)), (name) => name === path.basename(file))
  })
  const interaction = inUserData(userDataDir, 'windowInteraction')
  const dumps = ['', 'reports', 'completed', 'pending', 'new'].flatMap((place) =>
    crashDumpsDir ? evidenceIn(path.join(crashDumpsDir, place), 'crashes', (name) => DUMP_NAME.test(name)) : [],
  )
  const isLog = (name: string) => LOG_NAME.test(name)
  return {
    records: [...records, ...evidenceIn(interaction, 'window-interaction', isLog)],
    dumps: dumps.map((dump) => ({ ...dump, memory: true })).sort(newestFirst),
    logs: evidenceIn(logsDir, 'logs', isLog),
  }
}

/** Nothing behind a link: it may lead to what isn't the application's. */
function filesIn(folder: string, place: string, isEvidence: (name: string) => boolean): Evidence[] {
  // A folder that doesn't exist counts as empty and is not reported as unreadable.
  if (!lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()) return []
  return readdirSync(folder)
    .filter(isEvidence)
    .flatMap((name) => {
      const file = path.join(folder, name)
      const found = lstatSync(file, { throwIfNoEntry: false })
      return found?.isFile() ? [{ name: `${place}/${name}`, file, size: found.size, time: found.mtimeMs }] : []
    })
    .sort(newestFirst)
}

function newestFirst(a: Evidence, b: Evidence): number {
  return b.time - a.time
}
