/*
 * Runs the tray and the notifications against a real, private bus daemon, with the test itself
 * playing the desktop's part. `stand` takes the name of a desktop service and records what the
 * application sends it; the tests then call back over the same bus as a status area or a
 * notification service would. Both tests share the daemon and the connection made in `beforeAll`.
 */
import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { app } from '../app.ts'
import type { Bus } from '../dbus/bus.ts'
import { BUS, sessionBus } from '../dbus/bus.ts'
import { imageFromBitmap } from '../image.ts'
import { showNotification } from '../notification.ts'
import { createTray } from './tray.ts'

/**
 * One pixel as blue, green, red, opacity. Half opacity gives a fourth value that differs from the
 * colours, so a wrong byte order shows in the comparisons below.
 */
const RED = imageFromBitmap(Buffer.from([0, 0, 255, 128]), { width: 1, height: 1 })

let daemon: ChildProcess
let bus: Bus

describe.skipIf(!existsSync('/usr/bin/dbus-daemon'))('on a session bus', () => {
  beforeAll(async () => {
    // The daemon prints its address as its first output, which is read below. Without forking it
    // stays this child process, so that `kill` ends it.
    daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], { stdio: ['ignore', 'pipe', 'ignore'] })
    const [address] = await once(daemon.stdout!, 'data')
    // Must be set before `sessionBus` is called, or the test would not be talking to its own
    // daemon.
    process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim()
    bus = (await sessionBus())!
  })

  afterAll(() => {
    daemon.kill()
  })

  test('a status area shows the icon, its tool tip and its menu, and passes clicks on', async () => {
    const registered = Promise.withResolvers<string>()
    // Stands before the tray is created, so that the first registration finds a watcher. What it
    // is handed is the icon's bus name, at which the test then reads the properties.
    await stand('org.kde.StatusNotifierWatcher', '/StatusNotifierWatcher', (_member, [item]) => {
      registered.resolve(item)
      return ['']
    })
    const tray = createTray(RED)
    tray.setToolTip('Velquarin')
    const chosen: string[] = []
    tray.setMenu([
      { label: 'Show_it', click: () => chosen.push('show') },
      { type: 'separator' },
      {
        label: 'Profiles',
        submenu: [{ type: 'radio', label: 'work', checked: true, click: () => chosen.push('work') }],
      },
    ])

    const service = await registered.promise
    expect(await tray.isShown()).toBe(true)
    const item = { service, path: '/StatusNotifierItem' }
    const read = async (path: string, name: string, property: string) => {
      const get = { service, path, interface: 'org.freedesktop.DBus.Properties', member: 'Get' }
      return (await bus.call(get, 'ss', name, property))[0]
    }
    expect(await read(item.path, 'org.kde.StatusNotifierItem', 'ToolTip')).toEqual(['', [], 'Velquarin', ''])
    // The first picture is the smallest of the sizes, 16 by 16, and its bytes start with the
    // opacity.
    const [[width, height, pixels]] = await read(item.path, 'org.kde.StatusNotifierItem', 'IconPixmap')
    expect([width, height, pixels.slice(0, 4)]).toEqual([16, 16, [128, 255, 0, 0]])

    const path = await read(item.path, 'org.kde.StatusNotifierItem', 'Menu')
    const menu = { service, path, interface: 'com.canonical.dbusmenu' }
    // Asks from the root, 0, with -1 for all levels and no choice of properties. The answer is the
    // revision and the root row, whose third part is its children.
    const [, [, , rows]] = await bus.call({ ...menu, member: 'GetLayout' }, 'iias', 0, -1, [])
    // A row is its id, its properties and its children, so this gives the label followed by the
    // same for each child. A separator has no label, hence `undefined`.
    const labels = (row: any[]): unknown => [Object.fromEntries(row[1]).label, ...row[2].map(labels)]
    expect(rows.map(labels)).toEqual([['Show__it'], [undefined], ['Profiles', ['work']]])
    const [radioId, radio] = rows[2][2][0]
    expect(Object.fromEntries(radio)).toMatchObject({ 'toggle-type': 'radio', 'toggle-state': 1 })
    // The row, the event, a value that goes with it and a time; the menu looks only at the first
    // two.
    const click = (id: number) => [id, 'clicked', { type: 's', value: '' }, 0]
    await bus.call({ ...menu, member: 'Event' }, 'isvu', ...click(radioId))
    await bus.call({ ...menu, member: 'EventGroup' }, 'a(isvu)', [click(rows[0][0])])
    expect(chosen).toEqual(['work', 'show'])
    tray.setMenu([{ label: 'Quit', click: () => chosen.push('quit') }])
    // This id belongs to the menu that was just replaced. As the new rows were numbered onwards,
    // it finds none, and neither "show" nor "quit" is added.
    await bus.call({ ...menu, member: 'Event' }, 'isvu', ...click(rows[0][0]))
    expect(chosen).toEqual(['work', 'show'])

    const clicked = new Promise((resolve) => tray.once('click', () => resolve(true)))
    await bus.call({ ...item, interface: 'org.kde.StatusNotifierItem', member: 'Activate' }, 'ii', 0, 0)
    expect(await clicked).toBe(true)
    tray.destroy()
    // `destroy` gives nothing to wait for, and the name is released by a call of its own, so the
    // bus is asked until the owner is gone.
    await vi.waitFor(async () =>
      expect(await bus.call({ ...BUS, member: 'NameHasOwner' }, 's', service)).toEqual([false]),
    )
  })

  test('a notification reaches the desktop as plain text, and its click comes back', async () => {
    const notifications = 'org.freedesktop.Notifications'
    const failed = Promise.withResolvers<string>()
    // No one owns the name of the notification service yet, so the failure callback has to run.
    showNotification({ title: 'Nobody', body: 'listens yet' }, undefined, () => failed.resolve('failed'))
    expect(await failed.promise).toBe('failed')

    app.icon = RED
    app.title = 'Product'
    const shown = Promise.withResolvers<any[]>()
    await stand(notifications, '/org/freedesktop/Notifications', (_member, values) => {
      shown.resolve(values)
      // The id given to the notification. The click signalled further down must carry the same 7
      // to be taken as meant for it.
      return ['u', 7]
    })
    const clicked = new Promise((resolve) =>
      showNotification({ title: 'Done', body: '1 < 2 & 3\0', action: 'Open Product' }, () => resolve('clicked')),
    )
    // The gaps skip arguments that are not compared. The last one is the hints, whose first entry
    // holds the picture: its width first, its pixels seventh.
    const [product, , , title, body, actions, [[, [width, , , , , , pixels]]]] = await shown.promise
    // The body is sent as markup, so `<` and `&` arrive escaped, and the zero character is gone.
    expect([product, title, body]).toEqual(['Product', 'Done', '1 &lt; 2 &amp; 3'])
    expect(actions).toEqual(['default', 'Open Product'])
    // Here the opacity comes last, unlike in the tray's picture of the same pixel.
    expect([width, pixels.slice(0, 4)]).toEqual([64, [255, 0, 0, 128]])
    // Whoever shows it can be clicked only after it has answered.
    const invoked = setInterval(
      () => bus.signal('/org/freedesktop/Notifications', notifications, 'ActionInvoked', 'us', 7, 'default'),
      20,
    )
    expect(await clicked).toBe('clicked')

    // The bus has room for so many, and an application shows notifications for months.
    const stats = { ...BUS, interface: `${BUS.interface}.Debug.Stats`, member: 'GetStats' }
    const matchRules = async () => Object.fromEntries((await bus.call(stats))[0]).MatchRules
    const rules = await matchRules()
    // Shows that the bus does count rules; otherwise the comparison below could hold without
    // proving anything.
    expect(rules).toBeGreaterThan(0)
    // Resolves on a click, which the interval still running supplies, as this notification is
    // given the id 7 too. That is why the interval is cleared only at the end.
    await new Promise<void>((resolve) => showNotification({ title: 'Done again', body: '' }, resolve))
    expect(await matchRules()).toBe(rules)
    clearInterval(invoked)
  })
})

/** Takes a well-known name and answers what its users call. */
async function stand(name: string, path: string, answer: (member: string, values: any[]) => [string, ...unknown[]]) {
  // Served before the name is requested, so that whoever finds the name also finds the object. An
  // answer of `['u', 7]` becomes the signature `u` with the single value 7, and `['']` a reply
  // without values.
  bus.serve(path, ({ member, values }) => {
    const [signature, ...answers] = answer(member, values)
    return { signature, values: answers }
  })
  await bus.call({ ...BUS, member: 'RequestName' }, 'su', name, 0)
}
