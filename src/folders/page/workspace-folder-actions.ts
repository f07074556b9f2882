/*
 * Listens on the window for the event that carries a workspace id and posts that id to the host,
 * which is asked to open the folder. Failures end in a console warning and are not passed on to
 * the sender of the event.
 */
import { OPEN_WORKSPACE_FOLDER_EVENT } from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { DESKTOP_WORKSPACE_ACTIONS_PATH } from '../workspace-actions-contract.ts'

/** Opens a workspace's folder in the system's file manager when the menu of the workspace asks for it. */
export function installWorkspaceFolderActions(): () => void {
  const listen = async (event: Event) => {
    const workspaceId: unknown = event instanceof CustomEvent ? event.detail : undefined
    if (typeof workspaceId !== 'string' || !workspaceId.trim()) return
    try {
      const { ok, status } = await fetch(DESKTOP_WORKSPACE_ACTIONS_PATH, {
        method: 'POST',
        headers: { accept: 'application/json', 'content-type': 'application/json' },
        body: JSON.stringify({ action: 'open-folder', workspaceId }),
      })
      // A fetch resolves for an error status too, so it is turned into a throw that reaches the
      // same warning as a network failure.
      if (!ok) throw new Error(`workspace folder action failed (${status})`)
    } catch (error) {
      console.warn('workspace folder action failed', error)
    }
  }
  window.addEventListener(OPEN_WORKSPACE_FOLDER_EVENT, listen)
  return () => window.removeEventListener(OPEN_WORKSPACE_FOLDER_EVENT, listen)
}
