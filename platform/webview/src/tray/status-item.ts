/*
 * Puts an icon with a tool tip and a menu on the session bus for a status area to show. The
 * constructor serves the icon's object and its menu, but a status area learns of them only through
 * `register`, which claims the bus name and hands it to the watcher. Later changes are announced
 * by signals, and the status area reads the new values itself. `remove` takes back what was served
 * and gives up the name.
 */
import type { Image, MenuItem, Release } from '../contract.ts'
import type { Bus, Service } from '../dbus/bus.ts'
import { BUS } from '../dbus/bus.ts'
import type { Variant } from '../dbus/values.ts'
import { flag, number, text } from '../dbus/values.ts'
import { identity } from '../runtime.ts'
import { menuService } from './menu-service.ts'

const ITEM = 'org.kde.StatusNotifierItem'
const ITEM_PATH = '/StatusNotifierItem'
const MENU_PATH = '/StatusNotifierItem/Menu'
const WATCHER = { service: 'org.kde.StatusNotifierWatcher', path: '/StatusNotifierWatcher' }
const SIZES = [16, 22, 24, 32, 48]

let lastId = 0

/** One icon as the status areas of Linux desktops know it: they read its properties and call its methods. */
export class StatusItem {
  /** Of its own on the bus: the status area keeps an icon for as long as somebody has its name. */
  readonly #name = `${ITEM}-${process.pid}-${++lastId}`
  readonly #bus: Bus
  readonly #releases: Release[] = []
  readonly #menu: ReturnType<typeof menuService>
  #toolTip = ''
  /** Whether a status area shows it. */
  shown = Promise.resolve(false)

  constructor(bus: Bus, image: Image, onClick: () => void) {
    this.#bus = bus
    this.#menu = menuService(bus, MENU_PATH)
    // Drawn once for each size and kept, while the other properties are put together anew for each
    // read and so carry the current tool tip.
    const pixels = SIZES.map((size) => pixmap(image, size))
    const service: Service = ({ interface: name, member, values }) => {
      if (name === 'org.freedesktop.DBus.Properties') {
        const properties = this.#properties(pixels)
        if (member === 'GetAll') return { signature: 'a{sv}', values: [Object.entries(properties)] }
        const value = member === 'Get' && properties[values[1]]
        return value ? { signature: 'v', values: [value] } : undefined
      }
      if (member === 'Activate') onClick()
      // The other three calls are acknowledged without effect; a member outside this list gets
      // `undefined`.
      return ['Activate', 'SecondaryActivate', 'ContextMenu', 'Scroll'].includes(member)
        ? { signature: '', values: [] }
        : undefined
    }
    this.#releases.push(
      bus.serve(ITEM_PATH, service),
      this.#menu.release,
      // The status area has started anew and knows nobody.
      bus.onSignal(BUS.interface, 'NameOwnerChanged', ([name, , now]) => {
        // The signal tells of names throughout the bus. Its third value is the new owner, empty
        // when the name has lost its owner without a successor.
        if (name !== WATCHER.service) return
        if (now) void this.register()
        else this.shown = Promise.resolve(false)
      }),
    )
  }

  /** Answers whether a status area listens. */
  register(): Promise<boolean> {
    // The name is requested first, so that the watcher is told of one that already has an owner.
    // If either call fails, `shown` resolves to false instead of rejecting, which lets the signal
    // handler above ignore the promise.
    const register = { ...WATCHER, interface: WATCHER.service, member: 'RegisterStatusNotifierItem' }
    this.shown = this.#bus
      .call({ ...BUS, member: 'RequestName' }, 'su', this.#name, 0)
      .then(() => this.#bus.call(register, 's', this.#name))
      .then(
        () => true,
        () => false,
      )
    return this.shown
  }

  setToolTip(toolTip: string) {
    // Stored before the signal, which carries no text: whoever hears it reads the `ToolTip`
    // property again.
    this.#toolTip = toolTip
    this.#bus.signal(ITEM_PATH, ITEM, 'NewToolTip')
  }

  setMenu(items: readonly MenuItem[]) {
    this.#menu.show(items)
  }

  remove() {
    // Emptying the list keeps a second `remove` from releasing anything twice. The listener for
    // `NameOwnerChanged` goes here too, so a watcher that starts later no longer brings the icon
    // back.
    for (const release of this.#releases.splice(0)) release()
    this.#bus.call({ ...BUS, member: 'ReleaseName' }, 's', this.#name).catch(() => undefined)
  }

  #properties(pixels: unknown[]): Record<string, Variant> {
    return {
      Category: text('ApplicationStatus'),
      Id: text(identity.name),
      Title: text(identity.name),
      Status: text('Active'),
      WindowId: number(0),
      IconName: text(''),
      IconPixmap: { type: 'a(iiay)', value: pixels },
      ToolTip: { type: '(sa(iiay)ss)', value: ['', [], this.#toolTip, ''] },
      ItemIsMenu: flag(false),
      Menu: { type: 'o', value: MENU_PATH },
    }
  }
}

/** Opacity, red, green, blue. */
function pixmap(image: Image, side: number): [number, number, Buffer] {
  const resized = image.resize({ width: side, height: side })
  // Reversing each four bytes turns blue, green, red, opacity into the order the status area
  // expects: 0, 0, 255, 128 becomes 128, 255, 0, 0.
  return [resized.size.width, resized.size.height, resized.bitmap().swap32()]
}
