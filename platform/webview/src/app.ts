import { spawn } from 'node:child_process'
import { networkInterfaces } from 'node:os'
import path from 'node:path'
import { killSilentBrowsers } from './browser/browser.ts'
import { findChromium } from './browser/find.ts'
import { hasDisplay } from './browser/process.ts'
import type { App, PathName, Release } from './contract.ts'
import { cancelled } from './emitter.ts'
import { lockInstance } from './instance-lock.ts'
import { preferredLanguages } from './languages.ts'
import { choosePlace, isPackaged, placeOf, resourcesPath } from './places.ts'
import { appEvents, browserStarted, endBrowsers, identity, startedBrowser, windows } from './runtime.ts'

const [executable = process.execPath, main = '', ...rest] = process.argv
const EXIT_TIMEOUT_MS = 5000
/** The application may keep it from everybody else. */
const exitProcess = process.exit.bind(process)

let ready = false
let readiness: Promise<void> | undefined
let release: Release | undefined
let successor: readonly string[] | undefined
let quitting = false
let exiting: Promise<never> | undefined

export const app: App = {
  on: (event, listener) => appEvents.on(event, listener),
  once: (event, listener) => appEvents.once(event, listener),

  get name() {
    return identity.name
  },
  set name(name) {
    identity.name = name
  },
  get title() {
    return identity.title ?? identity.name
  },
  set title(title) {
    identity.title = title
  },
  get language() {
    return identity.language ?? preferredLanguages()[0]!
  },
  set language(language) {
    identity.language = language
  },
  get icon() {
    return identity.icon
  },
  set icon(icon) {
    identity.icon = icon
  },
  isPackaged,
  isDefaultApp: !isPackaged,
  version: process.versions.node,
  scriptVersion: process.version,
  executable: process.execPath,
  resourcesPath,
  // A packed application is its executable; the main module's path is a detail of how it starts.
  arguments: isPackaged ? [executable, ...rest] : [executable, main, ...rest],
  get locale() {
    return preferredLanguages()[0]!
  },
  get preferredLanguages() {
    return preferredLanguages()
  },
  get online() {
    return Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal))
  },
  get hasDisplay() {
    return hasDisplay()
  },

  path: (name) => placeOf(name, identity.name),
  setPath: (name: PathName, place) => {
    if ((name === 'userData' || name === 'sessionData') && browserStarted())
      throw new Error(`The path for ${name} must be set before the browser starts`)
    choosePlace(name, place)
  },

  requestSingleInstanceLock: async (data) => {
    const handOver = { arguments: [...app.arguments], workingDirectory: process.cwd(), data }
    const userData = app.path('userData')
    try {
      release = await lockInstance(
        userData,
        handOver,
        (second) => !cancelled(second, (event) => appEvents.emit('secondInstance', event)),
      )
    } catch (error) {
      // The other instance has the usual browser, and the user is yet to be told.
      choosePlace('sessionData', path.join(userData, 'second-start'))
      throw error
    }
    if (!release) return false
    startedBrowser().catch(() => undefined)
    // It must be on its way before the application goes on loading itself, which leaves no time for anything else.
    await new Promise((resolve) => setImmediate(resolve))
    return true
  },
  whenReady: () => {
    readiness ??= (async () => {
      findChromium()
      ready = true
    })()
    return readiness
  },
  isReady: () => ready,

  quit: () => {
    if (quitting || exiting) return
    quitting = true
    const stays = cancelled({}, (event) => appEvents.emit('beforeQuit', event)) || !closeWindows()
    quitting = false
    if (stays) return
    appEvents.emit('willQuit', undefined)
    void app.exit()
  },
  exit: (code = 0) => {
    exiting ??= (async () => {
      // A browser that does not end now will do so when this process has gone.
      await Promise.race([endBrowsers(), new Promise((resolve) => setTimeout(resolve, EXIT_TIMEOUT_MS))])
      killSilentBrowsers()
      release?.()
      // Behind everybody who still has something to clear away.
      if (successor) process.once('exit', () => succeed(successor!))
      return exitProcess(code)
    })()
    return exiting
  },
  relaunch: (args = app.arguments.slice(1)) => {
    successor = isPackaged ? [main, ...args] : args
  },

  setBadgeCount: (count) => {
    if (process.platform === 'darwin' && browserStarted())
      startedBrowser()
        .then((browser) => browser.tell('Browser.setDockTile', { badgeLabel: count ? String(count) : '' }))
        .catch(() => undefined)
    else for (const window of windows) window.flash(count > 0)
  },
}

/**
 * Waits in the place of this process for its successor, which gets what is sent there and so can be ended by whoever
 * started the first. A terminal's interrupt reaches both by itself.
 */
const WAIT = `exec 9<&0
"$@" <&9 9<&- &
child=$!
exec 9<&-
trap 'kill -TERM $child' TERM
trap 'kill -HUP $child' HUP
trap : INT
while kill -0 $child 2>/dev/null; do wait $child; code=$?; done 2>/dev/null
trap - TERM HUP INT
[ $code -gt 128 ] && kill -$((code - 128)) $$
exit $code`

/** A process of its own: what the old one has left under its number counts as left behind. */
function succeed(args: readonly string[]) {
  if (process.platform !== 'win32') process.execve?.('/bin/sh', ['sh', '-c', WAIT, 'sh', process.execPath, ...args])
  spawn(process.execPath, args, { detached: true, stdio: 'inherit' }).unref()
}

/** False when a window wants to stay. */
function closeWindows(): boolean {
  return [...windows].every((window) => {
    window.close()
    return window.destroyed
  })
}

// There the browser's own menu is the application's, and offers to quit.
appEvents.on('childGone', ({ type, name, reason }) => {
  if (process.platform === 'darwin' && type === 'browser' && !name && reason === 'clean-exit') app.quit()
})
