import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-ui-workspace/client'
import type { RunningSite } from 'kvr-plugin-astro-visual-editor/client'
import { conversationAbout } from './site-conversation.ts'

/** On this event the desktop brings back an editor that the page has lost. */
const RECOVER = 'kvr-desktop:recover-site-editor'
const PATIENCE_MS = 30_000

/** Opens the site beside a conversation about it: what the user writes there is done in the site's folder. */
export async function showSite(ctx: PageContext, site: RunningSite): Promise<void> {
  if (!ctx.get('siteEditor')) await recoverEditor()
  ctx.uiWorkspace.openSession(await conversationAbout(ctx, site.root))
  ctx.siteEditor.open(site)
}

/** For a site that has ended: its page could only show an error. */
export function hideSite(ctx: PageContext, root: string): void {
  const editor = ctx.get('siteEditor')
  if (editor?.getSnapshot()?.root === root) editor.close()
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
