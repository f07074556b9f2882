import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import browserTab from './browser-tab.css?inline'
import desktopFrame from './desktop-frame.css?inline'
import questionCards from './question-cards.css?inline'

const FRAME_STYLES = [questionCards, browserTab, desktopFrame].join('\n')

/** The one style sheet of the desktop's frame and of what stands in it. */
export function installFrameStyles(): () => void {
  return installStyles('kvr-plugin-desktop', 'advanced-shell', FRAME_STYLES)
}
