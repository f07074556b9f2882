/*
 * Publishes an object on the page's global scope whose open method shows the project dialog and
 * resolves with the new workspace, or with undefined when there is none. Each opening gets its own
 * promise and abort controller, and they end together in finish, whether the dialog, the caller's
 * signal or the removal of the bridge calls it. The React root and its portal are made at the
 * first opening and kept for later ones.
 */
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { createRoot, type Root } from 'react-dom/client'
import {
  DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT,
  type DesktopCreateProject,
} from '../../../client-packages/workspace/model/workspace-folders-contract.ts'
import { requestDesktopDirectorySelection, requestDesktopDirectoryValidation } from './directory-picker.ts'
import { publishGlobal } from './page-global.ts'
import type { ProjectFolders } from './project-draft.ts'
import css from './WorkspaceProjectDialog.css?inline'
import { WorkspaceProjectDialog } from './WorkspaceProjectDialog.tsx'

const SYSTEM: Omit<ProjectFolders, 'translate'> = {
  pickDirectory: () => requestDesktopDirectorySelection(),
  validateDirectory: (path) => requestDesktopDirectoryValidation(path),
}

/** Offers the page a dialog for new projects. */
export function installDesktopCreateProjectBridge(
  translate: ProjectFolders['translate'],
  folders = SYSTEM,
): () => void {
  const tell = () => window.dispatchEvent(new Event(DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT))
  const removeStyles = installStyles('kvr-plugin-desktop', 'workspace-project-dialog', css)
  const dialog = createProjectDialog({ ...folders, translate })
  const withdraw = publishGlobal('__KVR_DESKTOP_CREATE_PROJECT__', dialog)
  tell()
  // An open call is answered before the global goes. The event comes last, so listeners that look
  // at the global find it already withdrawn.
  return () => {
    dialog.dispose()
    withdraw()
    removeStyles()
    tell()
  }
}

/** One dialog at a time. A caller who asks for a second one gets nothing. */
function createProjectDialog(folders: ProjectFolders): DesktopCreateProject & { dispose(): void } {
  const portal = document.createElement('div')
  portal.dataset.kvrDesktopProjectPortal = ''
  let root: Root | undefined
  let close: (() => void) | undefined
  let openings = 0
  let disposed = false

  return {
    async open({ signal, returnFocusTo, commit }) {
      if (disposed || close || signal.aborted) return undefined
      root ??= createRoot(document.body.appendChild(portal))
      const { promise, resolve } = Promise.withResolvers<{ workspaceId: string } | undefined>()
      const closing = new AbortController()
      const finish = (workspace?: { workspaceId: string }) => {
        // Several parties may call finish; the first one settles the promise and later calls do
        // nothing.
        if (closing.signal.aborted) return
        closing.abort()
        close = undefined
        root!.render(null)
        resolve(workspace)
      }
      close = finish
      // Tied to closing, so the listener leaves the caller's signal once the dialog has finished.
      signal.addEventListener('abort', () => finish(), { signal: closing.signal })
      // A new key makes React mount a fresh dialog, so a name typed in opening 1 isn't there in
      // opening 2.
      openings += 1
      root.render(
        <WorkspaceProjectDialog
          key={openings}
          {...folders}
          returnFocusTo={returnFocusTo}
          commit={commit}
          finish={finish}
          closed={closing.signal}
        />,
      )
      return promise
    },
    dispose() {
      disposed = true
      close?.()
      root?.unmount()
      portal.remove()
    },
  }
}
