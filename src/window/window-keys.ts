import type { KeyPress, Page, Release } from 'desktop-webview'
import type { DesktopPlatform } from './platform-strategy.ts'

const MAX_ZOOM_LEVEL = 4

/** Keys that belong to the window, whatever its page would do with them. */
export function handleWindowKeys(page: Page, platform: DesktopPlatform, quit: () => void): Release[] {
  const zoom = page.interceptKeys(zoomKey, (choice) => {
    const level = choice === 'reset' ? 0 : page.zoomLevel + (choice === 'in' ? 1 : -1)
    page.zoomLevel = Math.max(-MAX_ZOOM_LEVEL, Math.min(MAX_ZOOM_LEVEL, level))
  })
  if (platform === 'darwin') return [zoom]
  const tools = page.interceptKeys(toolsKey, () => page.toggleDeveloperTools())
  return [zoom, tools, page.interceptKeys(quitKey, quit)]
}

// They run inside the page and may use nothing but their argument.
function zoomKey({ key, control, alt, meta }: KeyPress): 'in' | 'out' | 'reset' | undefined {
  if ((!control && !meta) || alt) return undefined
  if (key === '+' || key === '=') return 'in'
  if (key === '-' || key === '_') return 'out'
  return key === '0' ? 'reset' : undefined
}

function toolsKey({ key, control, shift, alt, meta }: KeyPress): 'tools' | undefined {
  if (alt || meta) return undefined
  const pressed = key === 'F12' ? !control && !shift : control && shift && key.toLowerCase() === 'i'
  return pressed ? 'tools' : undefined
}

function quitKey({ key, control, shift, alt, meta }: KeyPress): 'quit' | undefined {
  return control && !shift && !alt && !meta && key.toLowerCase() === 'q' ? 'quit' : undefined
}
