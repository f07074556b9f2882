/*
 * Runs two desktops in a real session with a window manager, a tray and a notification service,
 * and takes one of them through a user's day: maximized, closed to the tray, brought back,
 * notified and quit. State is read from outside the application's own bookkeeping, through the
 * browser's debugger and the session bus. Window changes arrive late, so the helpers poll until
 * the expected state is there.
 */
import { expect, test, vi } from 'vitest'
import type { Bus } from '../platform/webview/src/dbus/bus.ts'
import { sessionBus } from '../platform/webview/src/dbus/bus.ts'
import { type Desktop, hasSession, machine, startSession } from './desktop.ts'

const NOTIFICATIONS = 'org.freedesktop.Notifications'

const hasKeyboard = (desktop: Desktop) =>
  vi.waitFor(async () => expect(await desktop.run(({ windows }) => windows()[0]?.focused)).toBe(true))

/** As the window manager knows it. */
const placement = (desktop: Desktop) =>
  desktop.run(async ({ page }) => {
    const { bounds } = await page()!.debugger.send('Browser.getWindowForTarget')
    // The window state comes first, which `isMaximized` relies on; the whole list serves to
    // compare one placement with another.
    return [bounds.windowState, bounds.left, bounds.top, bounds.width, bounds.height]
  })

const isMaximized = (desktop: Desktop) =>
  vi.waitFor(async () => expect((await placement(desktop))[0]).toBe('maximized'))

const setState = (desktop: Desktop, state: string) =>
  desktop.run(async ({ page }, windowState) => {
    const { debugger: tools } = page()!
    const { windowId } = await tools.send('Browser.getWindowForTarget')
    await tools.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }, state)

/** The user clicks the icon in the tray. */
async function clickTray(bus: Bus) {
  const watcher = { service: 'org.kde.StatusNotifierWatcher', path: '/StatusNotifierWatcher' }
  const get = { ...watcher, interface: 'org.freedesktop.DBus.Properties', member: 'Get' }
  await vi.waitFor(async () => {
    // Takes the first registered icon, so no other application may have one by then. While none is
    // registered, the split below throws and the attempt is repeated.
    const [[item]] = await bus.call(get, 'ss', watcher.service, 'RegisteredStatusNotifierItems')
    // An entry such as `:1.42/StatusNotifierItem` gives the bus name `:1.42`.
    const [service] = item.split('/')
    const activate = {
      service,
      path: '/StatusNotifierItem',
      interface: 'org.kde.StatusNotifierItem',
      member: 'Activate',
    }
    await bus.call(activate, 'ii', 0, 0)
  })
}

test.runIf(hasSession)(
  'on a desktop as people have it the application goes to the tray, comes back and quits',
  async () => {
    const session = await startSession()
    const other = await machine(session).start()
    await hasKeyboard(other)
    // The second desktop takes the keyboard from the first, which is later the one to get it back.
    const desktop = await machine(session).start()
    await hasKeyboard(desktop)
    await desktop.run(({ page }) => page()!.debugger.attach())
    // Noted before maximizing, to check at the end that the way through the tray did not lose the
    // normal size and position.
    const normal = await placement(desktop)
    await setState(desktop, 'maximized')
    await isMaximized(desktop)

    // Whoever had the keyboard before has it again.
    await desktop.run(({ windows }) => windows()[0]!.close())
    await hasKeyboard(other)
    await other.stop()
    // sessionBus takes no arguments, so the session's variables have to be in this process's
    // environment before the call.
    Object.assign(process.env, session)
    const bus = (await sessionBus())!
    await clickTray(bus)
    await hasKeyboard(desktop)
    await isMaximized(desktop)
    await setState(desktop, 'normal')
    await vi.waitFor(async () => expect(await placement(desktop)).toEqual(normal))

    await desktop.run(({ ctx }) => ctx.get('desktopRuntime')!.showNotification({ title: 'Tea', body: 'is ready' }))
    // Listens before it asks for the closing, or the signal could pass unheard. The id 1 counts on
    // this being the first notification of a fresh session.
    const closed = new Promise((resolve) => bus.onSignal(NOTIFICATIONS, 'NotificationClosed', ([id]) => resolve(id)))
    const close = { service: NOTIFICATIONS, path: '/org/freedesktop/Notifications', interface: NOTIFICATIONS }
    await bus.call({ ...close, member: 'CloseNotification' }, 'u', 1)
    expect(await closed).toBe(1)

    await desktop.run(async ({ page }) => {
      // In the debugger protocol the modifier 2 is Ctrl, so this is Ctrl+Q.
      const key = { type: 'rawKeyDown', key: 'q', code: 'KeyQ', modifiers: 2 }
      // The application may be gone before it has answered.
      void page()!
        .debugger.send('Input.dispatchKeyEvent', key)
        .catch(() => undefined)
    })
    expect(await desktop.exited).toBe(0)
  },
)
