import type { ProtocolSession } from './browser/protocol.ts'
import type { Display } from './contract.ts'
import { startedBrowser } from './runtime.ts'

export async function primaryDisplay(): Promise<Display> {
  const browser = await startedBrowser()
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', hidden: true })
  try {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    return await primaryOf(browser.session(sessionId))
  } finally {
    browser.tell('Target.closeTarget', { targetId })
  }
}

/** Every page knows all screens. */
export async function primaryOf(session: ProtocolSession): Promise<Display> {
  const { screenInfos } = await session.send('Emulation.getScreenInfos')
  const screen = screenInfos.find(({ isPrimary }: { isPrimary: boolean }) => isPrimary) ?? screenInfos[0]
  return {
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scaleFactor: screen.devicePixelRatio,
  }
}
