/*
 * Shows a title and a body as a system notification: by a call on the session bus on Linux,
 * elsewhere by a child process that runs a short script. showNotification picks the route and
 * returns at once; a failure on either route rejects one promise, which ends in onFailed. Clicks
 * are reported on the bus route alone, where the id in the reply to Notify ties later signals to
 * this notification.
 */
import { spawn } from 'node:child_process'
import type { Notice } from './contract.ts'
import type { Bus } from './dbus/bus.ts'
import { sessionBus } from './dbus/bus.ts'
import type { Variant } from './dbus/values.ts'
import { identity } from './runtime.ts'
import { WINDOWS_POWERSHELL, windowsProgram } from './windows-program.ts'

const SERVICE = {
  service: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
}

const ICON_SIZE = 64

/** A system notification. Clicks are heard of where the system tells of them. */
export function showNotification(notice: Notice, onClick?: () => void, onFailed?: () => void) {
  const shown = process.platform === 'linux' ? showOnBus(notice, onClick) : showByCommand(notice)
  shown.catch(() => onFailed?.())
}

/**
 * Replaces "&" before "<", since the other order would turn "a<b" into "a&amp;lt;b" and show the
 * escape to the user.
 */
async function showOnBus({ title, body, action }: Notice, onClick: (() => void) | undefined) {
  const bus = await sessionBus()
  if (!bus) throw new Error('There is no session bus')
  const name = identity.title ?? identity.name
  // Actions are a flat list of key and label in turn. The key "default" stands for a click on the
  // notification itself.
  const actions = onClick ? ['default', action ?? name] : []
  // The body may hold markup, which an application's text doesn't mean.
  const plain = body.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  // These follow the signature's order. The 0 asks for a new notification instead of replacing an
  // earlier one, and -1 leaves it to the desktop how long it stays.
  const values = [name, 0, '', title, plain, actions, picture(), -1]
  const [id] = await bus.call({ ...SERVICE, member: 'Notify' }, 'susssasa{sv}i', ...values)
  if (onClick) listenForClick(bus, id, onClick)
}

/** The application's icon, as the desktops of Linux take pictures: red, green, blue and opacity. */
function picture(): [string, Variant][] {
  if (!identity.icon || identity.icon.isEmpty) return []
  const icon = identity.icon.resize({ width: ICON_SIZE, height: ICON_SIZE })
  const pixels = icon.bitmap()
  // Swaps the first and third byte of each pixel in place, so 10, 20, 30, 255 becomes 30, 20, 10,
  // 255.
  for (let at = 0; at < pixels.length; at += 4) [pixels[at], pixels[at + 2]] = [pixels[at + 2]!, pixels[at]!]
  const { width, height } = icon.size
  // After the size come the bytes in a row (256 for a width of 64), whether there is opacity, the
  // bits per sample and the samples per pixel.
  return [['image-data', { type: '(iiibiiay)', value: [width, height, 4 * width, true, 8, 4, pixels] }]]
}

function listenForClick(bus: Bus, id: number, onClick: () => void) {
  // The signals tell of other notifications too, hence the comparison of ids. Closing releases
  // both listeners, so none outlives its notification.
  const releases = [
    bus.onSignal(SERVICE.interface, 'ActionInvoked', ([shown]) => {
      if (shown === id) onClick()
    }),
    bus.onSignal(SERVICE.interface, 'NotificationClosed', ([closed]) => {
      if (closed === id) for (const release of releases) release()
    }),
  ]
}

/** The texts travel in the environment, where no program reads them as anything but text. */
function showByCommand({ title, body }: Notice): Promise<void> {
  const [command, ...args] = process.platform === 'darwin' ? MAC : WINDOWS
  return new Promise((resolve, reject) => {
    const env = { ...process.env, NOTICE_TITLE: title, NOTICE_BODY: body }
    const child = spawn(command!, args, { env, stdio: 'ignore', windowsHide: true })
    // A program that can't be started raises "error" and may never raise "exit".
    child.once('error', reject)
    child.once('exit', (code) => (code ? reject(new Error(`${command} ended with ${code}`)) : resolve()))
  })
}

// AppleScript's own way to the environment knows no Chinese.
const MAC = [
  '/usr/bin/osascript',
  '-l',
  'JavaScript',
  '-e',
  `const text = (name) => $.NSProcessInfo.processInfo.environment.objectForKey(name).js
const system = Application.currentApplication()
system.includeStandardAdditions = true
system.displayNotification(text('NOTICE_BODY'), { withTitle: text('NOTICE_TITLE') })`,
]
/**
 * A "$" with no brace after it is plain text in a template literal, so PowerShell gets its
 * variables unchanged, and each doubled backslash as a single one. CreateTextNode adds the texts
 * as text, so markup in them isn't parsed.
 */
const WINDOWS = [
  windowsProgram(WINDOWS_POWERSHELL),
  '-NoProfile',
  '-Command',
  `$kind = [Windows.UI.Notifications.ToastTemplateType, Windows.UI.Notifications, ContentType = WindowsRuntime]::ToastText02
$toast = [Windows.UI.Notifications.ToastNotificationManager, Windows.UI.Notifications, ContentType = WindowsRuntime]::GetTemplateContent($kind)
$lines = $toast.GetElementsByTagName('text')
[void]$lines.Item(0).AppendChild($toast.CreateTextNode($env:NOTICE_TITLE))
[void]$lines.Item(1).AppendChild($toast.CreateTextNode($env:NOTICE_BODY))
$program = '{1AC14E77-02E7-4E5D-B744-2EB1AE5198B7}\\WindowsPowerShell\\v1.0\\powershell.exe'
[Windows.UI.Notifications.ToastNotificationManager]::CreateToastNotifier($program).Show($toast)`,
]
