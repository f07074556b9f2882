/*
 * Puts an icon in the system's status area and lets callers use it before it exists. The
 * constructor starts one promise for the platform's item, and the methods chain on that promise,
 * so early calls take effect once it resolves. Where there is no session bus it resolves to
 * nothing, and those calls do nothing.
 */
import type { Image, MenuItem, Tray } from '../contract.ts'
import { sessionBus } from '../dbus/bus.ts'
import { Emitter } from '../emitter.ts'
import type { TrayIcon } from '../windows/tray-icon.ts'
import { StatusItem } from './status-item.ts'

/** An icon in the system's status area, where there is one that can be reached. */
export function createTray(image: Image): Tray {
  return new DesktopTray(image)
}

class DesktopTray extends Emitter<{ click: undefined }> implements Tray {
  readonly #item: Promise<StatusItem | TrayIcon | undefined>

  constructor(image: Image) {
    super()
    const onClick = () => this.emit('click', undefined)
    this.#item =
      process.platform === 'win32'
        ? import('../windows/tray-icon.ts').then(({ TrayIcon }) => new TrayIcon(image, onClick))
        : sessionBus().then((bus) => bus && new StatusItem(bus, image, onClick))
    void this.#item.then(async (item) => {
      // A missing item and a failed registration end in the same message.
      if (!(await item?.register())) process.stderr.write('This system has no status area for the tray icon.\n')
    })
  }

  async isShown(): Promise<boolean> {
    return (await (await this.#item)?.shown) ?? false
  }

  setToolTip(text: string) {
    void this.#item.then((item) => item?.setToolTip(text))
  }

  setMenu(items: readonly MenuItem[]) {
    void this.#item.then((item) => item?.setMenu(items))
  }

  destroy() {
    void this.#item.then((item) => item?.remove())
  }
}
