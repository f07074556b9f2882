import type { PageContext } from '@kestrove-ai/kvr-client'
import type { RunningSite } from 'kvr-plugin-astro-visual-editor/client'

/** On this event the desktop brings back an editor that the page has lost. */
const RECOVER = 'kvr-desktop:recover-site-editor'
const PATIENCE_MS = 30_000

/** Opens the site beside the conversation. */
export async function showSite(ctx: PageContext, site: RunningSite): Promise<void> {
  if (!ctx.get('siteEditor')) await recoverEditor()
  ctx.siteEditor.open(site)
}

function recoverEditor(): Promise<void> {
  return new Promise((resolve, reject) => {
    const signal = AbortSignal.timeout(PATIENCE_MS)
    signal.addEventListener('abort', () => reject(signal.reason))
    const detail = {
      signal,
      onDiagnostic: (record: object) => console.warn('site editor:', record),
      onRecovered: resolve,
      onFailed: (message: string) => reject(new Error(message)),
    }
    window.dispatchEvent(new CustomEvent(RECOVER, { detail }))
  })
}
