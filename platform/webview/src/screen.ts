import type { ProtocolSession } from './browser/protocol.ts'
import type { Display } from './contract.ts'
import { startedBrowser } from './runtime.ts'

export async function primaryDisplay(): Promise<Display> {
  return await withPage(primaryOf)
}

/** Rejects where nobody tells where the pointer is. */
export async function displayAtCursor(): Promise<Display> {
  const { x, y } = await (await startedBrowser()).pointer()
  const displays = await withPage(displaysOf)
  const found = displays.find(({ bounds, scaleFactor }) => {
    const [right, down] = [x / scaleFactor - bounds.x, y / scaleFactor - bounds.y]
    return right >= 0 && down >= 0 && right < bounds.width && down < bounds.height
  })
  if (!found) throw new Error('The pointer is on no display')
  return found
}

/** Every page knows all screens. */
export async function primaryOf(session: ProtocolSession): Promise<Display> {
  return (await displaysOf(session))[0]!
}

/** The primary one first. */
async function displaysOf(session: ProtocolSession): Promise<Display[]> {
  const { screenInfos } = await session.send('Emulation.getScreenInfos')
  return screenInfos
    .toSorted((one: any, other: any) => Number(other.isPrimary) - Number(one.isPrimary))
    .map((screen: any) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      scaleFactor: screen.devicePixelRatio,
    }))
}

async function withPage<Value>(work: (session: ProtocolSession) => Promise<Value>): Promise<Value> {
  const browser = await startedBrowser()
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', hidden: true })
  try {
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    return await work(browser.session(sessionId))
  } finally {
    browser.tell('Target.closeTarget', { targetId })
  }
}
