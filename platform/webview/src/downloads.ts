import { mkdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { Browser } from './browser/browser.ts'
import type { Download } from './contract.ts'
import { Emitter } from './emitter.ts'
import { moveFile, moveInto } from './move-file.ts'
import { placeOf, userFolder } from './places.ts'
import { identity, pages } from './runtime.ts'

/** Files that a page may save before its user touches it again: albums come one picture after the other. */
const MOST_UNASKED = 1000

const watched = new WeakMap<Browser, Set<string | undefined>>()
let waitingRoom: string | undefined

/**
 * Has a browser's storage context hand its downloads over. Each arrives under a name of its own in a folder that no
 * one looks into, and moves from there to where its page's owner wants it.
 */
export function watchDownloads(browser: Browser, browserContextId: string | undefined) {
  const contexts = watched.get(browser) ?? new Set()
  if (contexts.has(browserContextId)) return
  if (!watched.has(browser)) listen(browser, contexts)
  watched.set(browser, contexts.add(browserContextId))
  const place = { behavior: 'allowAndName', downloadPath: folder(), eventsEnabled: true }
  browser.tell('Browser.setDownloadBehavior', { ...place, browserContextId })
}

/** The storage context has gone, and its downloads with it. */
export function forgetDownloads(browser: Browser, browserContextId: string) {
  watched.get(browser)?.delete(browserContextId)
}

function listen(browser: Browser, contexts: Set<string | undefined>) {
  const running = new Map<string, (error?: Error) => void>()
  /** Downloads that were cancelled, until the browser says that they have ended. */
  const unwanted = new Set<string>()
  const progress = new Map<string, Emitter<{ moved: [received: number, total: number | undefined] }>>()
  browser.on('Browser.downloadWillBegin', ({ frameId, guid, url, suggestedFilename }) => {
    const page = [...pages].find(({ frames }) => frames.find(frameId))
    const arrived = path.join(folder(), guid)
    const { promise: finished, resolve, reject } = Promise.withResolvers<void>()
    finished.catch(() => undefined)
    const cancel = () => {
      for (const browserContextId of contexts) browser.tell('Browser.cancelDownload', { guid, browserContextId })
      if (running.has(guid)) unwanted.add(guid)
      running.get(guid)?.(new Error('The download was cancelled'))
    }
    const releases = page ? [page.once('destroyed', cancel)] : []
    const moves = new Emitter<{ moved: [received: number, total: number | undefined] }>()
    progress.set(guid, moves)
    running.set(guid, (error) => {
      running.delete(guid)
      progress.delete(guid)
      for (const release of releases) release()
      if (error) {
        reject(error)
        remove(guid)
      } else resolve()
    })
    const download: Download = {
      url,
      // Whatever a server calls its file, it must not lead to another folder.
      name: path.win32.basename(suggestedFilename) || 'download',
      saveTo: async (file) => {
        await finished
        await moveFile(arrived, file)
      },
      keep: async () => {
        for (const release of releases.splice(0)) release()
        if (page && running.has(guid)) releases.push(page.session.hold())
        await finished
        return await moveInto(userFolder('Downloads', identity.name), download.name, arrived)
      },
      watch: (listener) => moves.on('moved', ([received, total]) => listener(received, total)),
      cancel,
    }
    if (page) page.downloads += 1
    // Else it could go on until the disk is full. Its user sees that what comes from now on has failed.
    if (page && page.downloads > MOST_UNASKED) cancel()
    if (page?.emit('download', download)) return
    if (page?.hasWindow)
      download.keep().catch((error) => process.stderr.write(`${download.name} was not saved: ${error.message}\n`))
    else cancel()
  })
  browser.on('Browser.downloadProgress', ({ guid, state, receivedBytes, totalBytes }) => {
    // A small one may have come before the browser heard of that.
    if (state !== 'inProgress' && unwanted.delete(guid)) remove(guid)
    progress.get(guid)?.emit('moved', [receivedBytes, totalBytes || undefined])
    if (state === 'completed') running.get(guid)?.()
    else if (state === 'canceled') running.get(guid)?.(new Error('The download has failed'))
  })
}

function remove(guid: string) {
  void rm(path.join(folder(), guid), { force: true }).catch(() => undefined)
}

function folder(): string {
  if (!waitingRoom) {
    waitingRoom = path.join(placeOf('sessionData', identity.name), 'downloads')
    // Whatever an application that was killed has left there, nobody asks for any more.
    rmSync(waitingRoom, { recursive: true, force: true, maxRetries: 5 })
    mkdirSync(waitingRoom, { recursive: true, mode: 0o700 })
  }
  return waitingRoom
}
