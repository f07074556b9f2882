import { placeWindow } from './browser/bounds.ts'
import type { OpenedWindow } from './browser/browser.ts'
import type { Display, Rectangle } from './contract.ts'
import { displaysOf, withinDisplays } from './screen.ts'
import type { SizeLimits } from './x11/native-window.ts'

// Every window stands within one display: nobody could reach it elsewhere.

/** What the window manager adds to a window: more than most do. */
const FRAME = { width: 16, height: 40 }

type Size = Pick<Rectangle, 'width' | 'height'>

export async function boundsOf({ session, targetId }: Pick<OpenedWindow, 'session' | 'targetId'>): Promise<Rectangle> {
  const { bounds } = await session.session().send('Browser.getWindowForTarget', { targetId })
  return { x: bounds.left, y: bounds.top, width: bounds.width, height: bounds.height }
}

export async function moveWindow(window: OpenedWindow, bounds: Partial<Rectangle>) {
  const { native, session, targetId } = window
  const displays = await displaysOf(session)
  const wanted = withinDisplays(displays, { ...(await boundsOf(window)), ...bounds })
  if (!native?.place(wanted, displays[0]!.scaleFactor)) return await placeWindow(session.session(), targetId, wanted)
  // The browser hears of it by the display, and its page after that.
  for (let attempt = 0; attempt < 50; attempt += 1) {
    const { width, height } = await boundsOf(window)
    if (Math.hypot(width - wanted.width, height - wanted.height) < 2) return
    await new Promise((resolve) => setTimeout(resolve, 10))
  }
}

/** Over what is given, or on the primary display. */
export async function centreWindow({ session, targetId }: OpenedWindow, { width, height }: Size, over?: Rectangle) {
  const displays = await roomFor(session)
  const area = over ?? displays[0]!.workArea
  const x = area.x + (area.width - width) / 2
  const y = area.y + (area.height - height) / 2
  await placeWindow(session.session(), targetId, withinDisplays(displays, { x, y, width, height }))
}

/** On a small display the lower limits are lower. */
export async function limitSize({ native, session }: OpenedWindow, limits: SizeLimits) {
  const { workArea, scaleFactor } = (await roomFor(session))[0]!
  const minWidth = Math.min(limits.minWidth, workArea.width)
  const minHeight = Math.min(limits.minHeight, workArea.height)
  // The display counts its own pixels.
  native?.setSizeLimits({ ...limits, minWidth, minHeight }, scaleFactor)
}

/** For a window whose display may have gone, or shrunk. */
export async function bringIntoReach(window: OpenedWindow) {
  const displays = await roomFor(window.session)
  const bounds = await boundsOf(window)
  const middle = { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2, width: 0, height: 0 }
  const nearest = withinDisplays(displays, middle)
  const isAway = nearest.x !== middle.x || nearest.y !== middle.y
  const isTooLarge = displays.every(
    ({ workArea: { width, height } }) => bounds.width > width + FRAME.width || bounds.height > height + FRAME.height,
  )
  if (isAway || isTooLarge) await moveWindow(window, withinDisplays(displays, bounds))
}

/** The displays, less the frame around every window: no part of one may be out of reach on a small display. */
async function roomFor(session: OpenedWindow['session']): Promise<Display[]> {
  return (await displaysOf(session)).map(({ workArea: area, ...display }) => ({
    ...display,
    workArea: { ...area, width: area.width - FRAME.width, height: area.height - FRAME.height },
  }))
}
