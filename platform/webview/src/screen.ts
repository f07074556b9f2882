import type { ProtocolSession } from './browser/protocol.ts'
import type { Display, Rectangle } from './contract.ts'
import { startedBrowser } from './runtime.ts'

export async function primaryDisplay(): Promise<Display> {
  return (await allDisplays())[0]!
}

/** Rejects where nobody tells where the pointer is. */
export async function displayAtCursor(): Promise<Display> {
  const { x, y } = await (await startedBrowser()).pointer()
  const displays = await allDisplays()
  const found = displays.find(({ bounds, scaleFactor }) => {
    const [right, down] = [x / scaleFactor - bounds.x, y / scaleFactor - bounds.y]
    return right >= 0 && down >= 0 && right < bounds.width && down < bounds.height
  })
  if (!found) throw new Error('The pointer is on no display')
  return found
}

async function allDisplays(): Promise<Display[]> {
  return await (await startedBrowser()).withHiddenPage(displaysOf)
}

/** The same bounds where they lie within one display, else the next ones that do. */
export function withinDisplays(displays: readonly Display[], { x, y, width, height }: Rectangle): Rectangle {
  const distance = ({ workArea: area }: Display) =>
    Math.hypot(
      x + width / 2 - between(area.x, x + width / 2, area.x + area.width),
      y + height / 2 - between(area.y, y + height / 2, area.y + area.height),
    )
  const { workArea: area } = displays.toSorted((one, other) => distance(one) - distance(other))[0]!
  const size = { width: Math.min(width, area.width), height: Math.min(height, area.height) }
  return {
    x: between(area.x, x, area.x + area.width - size.width),
    y: between(area.y, y, area.y + area.height - size.height),
    ...size,
  }
}

function between(lowest: number, value: number, highest: number): number {
  return Math.max(lowest, Math.min(highest, value))
}

/** Every page knows all of them. The primary one comes first. */
export async function displaysOf(session: ProtocolSession): Promise<Display[]> {
  const { screenInfos } = await session.send('Emulation.getScreenInfos')
  return screenInfos
    .toSorted((one: any, other: any) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((screen: any) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      scaleFactor: screen.devicePixelRatio,
    }))
}
