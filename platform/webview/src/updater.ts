import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, createWriteStream, statSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { app } from './app.ts'
import type { Update, UpdateFile, UpdateProgress } from './contract.ts'
import { replaceMacApplication, unpackMacApplication } from './mac-update.ts'
import { moveFile } from './move-file.ts'
import { placeOf } from './places.ts'
import { identity } from './runtime.ts'
import { WINDOWS_POWERSHELL, windowsProgram } from './windows-program.ts'

/** Nothing here happens unless it is asked for: no check, no download, and no install at the application's end. */

/** `feed` is the address of the folder in which releases are published. */
export async function readUpdateFeed(
  feed: string,
  signal?: AbortSignal,
  platform: NodeJS.Platform = process.platform,
): Promise<Update> {
  const channel = `${feed}/${platform === 'darwin' ? 'latest-mac.yml' : 'latest.yml'}`
  const response = await fetch(channel, { signal, cache: 'no-store', redirect: 'error' })
  if (!response.ok) throw new Error(`The release feed answered with ${response.status}`)
  const { parse } = await import('yaml')
  const update = parse(await response.text())
  if (typeof update?.version !== 'string' || !Array.isArray(update.files) || !update.files.every(isUpdateFile))
    throw new Error('The release feed names no release')
  return update
}

interface DownloadOptions {
  signal?: AbortSignal
  onProgress?(progress: UpdateProgress): void
}

/**
 * Fetches a release of the feed, unless it is there from an earlier time. Resolves with what `installUpdate` takes,
 * on Windows the installer, once it is whole and as it was published. Who has signed it is told on macOS alone: there
 * it must be whoever has signed this application.
 */
export async function downloadUpdate(
  feed: string,
  update: Update,
  options: DownloadOptions = {},
  platform: NodeJS.Platform = process.platform,
): Promise<string> {
  const file = platform === 'darwin' ? macArchive(update.files) : update.files[0]
  if (!file) throw new Error('The release has no file for this system')
  const address = new URL(file.url, `${feed}/`)
  const folder = path.join(placeOf('sessionData', identity.name), 'update')
  // As it stands in the address, a name can't lead to another folder.
  const target = path.join(folder, path.posix.basename(address.pathname))
  const note = path.join(folder, 'update-info.json')
  if (!(await isKept(target, note, file, options.signal))) {
    // Another release may have been published under the same name since.
    const partial = `${target}.${file.sha512.replace(/\W/g, '').slice(0, 16)}.partial`
    await mkdir(folder, { recursive: true, mode: 0o700 })
    for (const name of await readdir(folder)) {
      const other = path.join(folder, name)
      if (other !== partial) await rm(other, { recursive: true, force: true, maxRetries: 5 })
    }
    try {
      await fetchFile(address, partial, file, options)
      await moveFile(partial, target)
      await writeFile(note, JSON.stringify({ fileName: path.basename(target), sha512: file.sha512 }))
    } catch (error) {
      // A `TypeError` of `fetch` means that the connection was lost: the next attempt goes on from here.
      if (!(error instanceof TypeError)) await rm(folder, { recursive: true, force: true })
      throw error
    }
  }
  return platform === 'darwin' ? await unpackMacApplication(target) : target
}

/** Ends the application and puts the release into its place. Throws when that can't be begun. */
export function installUpdate(
  download: string,
  { relaunch = false }: { relaunch?: boolean } = {},
  platform: NodeJS.Platform = process.platform,
): void {
  statSync(download)
  if (platform === 'darwin') {
    replaceMacApplication(download)
    if (relaunch) app.relaunch([])
  } else if (platform === 'win32') startWindowsInstaller(download, relaunch)
  else throw new Error(`On ${platform} the application is installed by other means`)
  void app.exit()
}

function isUpdateFile(value: unknown): value is UpdateFile {
  const { url, size, sha512 } = (value ?? {}) as Record<string, unknown>
  return typeof url === 'string' && typeof size === 'number' && typeof sha512 === 'string'
}

/** Programs for the older processors run on the newer ones too, not the other way round. */
function macArchive(files: readonly UpdateFile[]): UpdateFile | undefined {
  const archives = files.filter(({ url }) => url.endsWith('.zip'))
  const forArm = archives.find(({ url }) => url.includes('arm64'))
  return (process.arch === 'arm64' && forArm) || archives.find((file) => file !== forArm)
}

async function isKept(target: string, note: string, { sha512 }: UpdateFile, signal?: AbortSignal): Promise<boolean> {
  try {
    const kept = JSON.parse(await readFile(note, 'utf8'))
    if (kept.fileName !== path.basename(target) || kept.sha512 !== sha512) return false
    const hash = createHash('sha512')
    await pipeline(createReadStream(target), hash, { signal })
    return hash.digest('base64') === sha512
  } catch {
    signal?.throwIfAborted()
    return false
  }
}

/** Goes on with what an earlier attempt has left. */
async function fetchFile(
  address: URL,
  target: string,
  { size, sha512 }: UpdateFile,
  { signal, onProgress }: DownloadOptions,
) {
  const present = await stat(target).catch(() => undefined)
  const start = present && present.size < size ? present.size : 0
  const headers = start ? { range: `bytes=${start}-` } : undefined
  const response = await fetch(address, { signal, headers })
  if (!response.ok || !response.body) throw new Error(`The release could not be fetched: ${response.status}`)
  const hash = createHash('sha512')
  // A server that can't go on begins anew.
  const before = response.status === 206 ? start : 0
  if (before) for await (const chunk of createReadStream(target)) hash.update(chunk)
  const started = performance.now()
  let transferred = before
  const measured = async function* (chunks: AsyncIterable<Uint8Array>) {
    for await (const chunk of chunks) {
      transferred += chunk.length
      // Nobody knows how much more would come.
      if (transferred > size) break
      hash.update(chunk)
      const seconds = (performance.now() - started) / 1000
      onProgress?.({
        percent: (transferred / size) * 100,
        transferred,
        total: size,
        bytesPerSecond: (transferred - before) / seconds,
      })
      yield chunk
    }
  }
  const file = createWriteStream(target, { mode: 0o600, flags: before ? 'a' : 'w' })
  await pipeline(response.body, measured, file, { signal })
  if (transferred !== size || hash.digest('base64') !== sha512)
    throw new Error('The release has not arrived as it was published')
}

/** It replaces files that are in use as long as this process runs. The paths travel where no program reads them as anything else. */
function startWindowsInstaller(installer: string, relaunch: boolean) {
  const env = {
    ...process.env,
    UPDATE_INSTALLER: installer,
    UPDATE_PROGRAM: relaunch ? process.execPath : '',
    UPDATE_MAIN: process.argv[1],
  }
  process.once('exit', () => {
    const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_INSTALL]
    spawn(windowsProgram(WINDOWS_POWERSHELL), args, { env, detached: true, stdio: 'ignore', windowsHide: true }).unref()
  })
}

// Waiting for the installer alone: it may have started the application itself.
const WINDOWS_INSTALL = `$installer, $program, $main = $env:UPDATE_INSTALLER, $env:UPDATE_PROGRAM, $env:UPDATE_MAIN
Remove-Item Env:UPDATE_*
(Start-Process -PassThru -FilePath $installer).WaitForExit()
if ($program) { Start-Process -FilePath $program -ArgumentList ('"' + $main + '"') }`
