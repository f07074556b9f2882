import type { Rectangle } from '../contract.ts'
import type { ProtocolSession } from './protocol.ts'

/** Moves and resizes the window that shows a target. What isn't given stays. */
export async function placeWindow(
  browser: ProtocolSession,
  targetId: string,
  { x: left, y: top, width, height }: Partial<Rectangle>,
) {
  const whole = { left, top, width, height }
  const bounds = Object.fromEntries(
    Object.entries(whole).flatMap(([name, value]) => (value === undefined ? [] : [[name, Math.round(value)]])),
  )
  await setBounds(browser, targetId, bounds)
}

export async function setWindowState(browser: ProtocolSession, targetId: string, windowState: 'normal' | 'minimized') {
  await setBounds(browser, targetId, { windowState })
}

async function setBounds(browser: ProtocolSession, targetId: string, bounds: Record<string, unknown>) {
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
  await browser.send('Browser.setWindowBounds', { windowId, bounds })
}
