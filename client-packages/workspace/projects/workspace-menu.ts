/*
 * Fills the context menu of a workspace with opening its folder, renaming and deleting. Each
 * source names the stores it depends on and resolves its items from their present state. Renaming
 * and deleting end in a request handed to the caller, opening a folder in a window event. What an
 * item needs is checked when it is resolved and again when it runs.
 */
import type { ContextMenuSource, PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { NS, type WorkspaceActionRequest } from '../model/requests.ts'
import {
  desktopWorkspaceReason,
  desktopWorkspaceSnapshot,
  subscribeDesktopWorkspaces,
} from '../model/workspace-availability.ts'
import { OPEN_WORKSPACE_FOLDER_EVENT } from '../model/workspace-folders-contract.ts'
import type { Texts } from '../texts/en.ts'

interface Target {
  value: { workspaceId: string; displayTitle: string }
}

/** The menu of a workspace. What its user may not do is not in it. */
export function registerWorkspaceMenu(ctx: PageContext, request: (request: WorkspaceActionRequest) => void): void {
  const { locale, remoteAccess, workspaces } = ctx
  const t = locale.bind<Texts>(NS)
  // For the action `delete` and the workspace `w` this asks for the right `workspace/delete` on
  // `w`.
  const rightTo = (action: WorkspaceActionRequest['action']) => (target: Target) =>
    remoteAccess.source('workspace', target.value.workspaceId, `workspace/${action}`)
  const renaming = rightTo('rename')
  const deleting = rightTo('delete')

  // The right or the workspace may be gone since the menu was opened, and then nothing is
  // requested. The stored title is read from the list at this moment, while the displayed one
  // comes from the target.
  const ask = (action: WorkspaceActionRequest['action'], target: Target) => {
    const { workspaceId, displayTitle } = target.value
    const workspace = workspaces.list.getSnapshot().items.find((item) => item.workspaceId === workspaceId)
    if (workspace && rightTo(action)(target).getSnapshot())
      request({ action, workspaceId, displayTitle, storedTitle: workspace.title })
  }
  const register = (source: Omit<ContextMenuSource, 'target'>, label: string) =>
    ctx.effect(() => ctx.contextMenus.register({ ...source, target: 'workspace' }), label)

  register(
    {
      id: 'workspace.openFolder',
      order: 50,
      // The label depends on the locale, and whether the item is disabled on the desktop's
      // folders.
      observe: () => [locale, { subscribe: subscribeDesktopWorkspaces }],
      // Only the desktop can open a folder.
      resolve: ({ value: { workspaceId } }: Target) =>
        document.body.dataset.kvrDesktopMode === undefined
          ? []
          : [
              {
                id: 'open-folder',
                label: t(`menu.openWorkspaceFolder.${fileManager()}`),
                icon: { key: 'workspace.openFolder' },
                disabled: !isAvailable(workspaceId),
                // The folder may have become unreachable after the item was resolved.
                run() {
                  if (isAvailable(workspaceId))
                    window.dispatchEvent(new CustomEvent(OPEN_WORKSPACE_FOLDER_EVENT, { detail: workspaceId }))
                },
              },
            ],
    },
    'workspace: open native folder',
  )
  register(
    {
      id: 'workspace.rename',
      order: 100,
      // The right is observed as well, because the item is there only while it is granted.
      observe: (target) => [locale, renaming(target)],
      resolve: (target: Target) =>
        renaming(target).getSnapshot()
          ? [{ id: 'rename', label: t('rename'), icon: { key: 'workspace.rename' }, run: () => ask('rename', target) }]
          : [],
    },
    'workspace: rename menu action',
  )
  register(
    {
      id: 'workspace.delete',
      order: 300,
      observe: (target) => [locale, deleting(target)],
      resolve: (target: Target) =>
        deleting(target).getSnapshot()
          ? [
              {
                id: 'delete',
                label: t('delete.workspace'),
                icon: { key: 'workspace.delete' },
                danger: true,
                separatorBefore: true,
                run: () => ask('delete', target),
              },
            ]
          : [],
    },
    'workspace: delete menu action',
  )
}

/**
 * A folder counts as available when there is no reason against it. This reads a snapshot instead
 * of a hook, so it also works in a click handler.
 */
function isAvailable(workspaceId: string): boolean {
  return desktopWorkspaceReason(desktopWorkspaceSnapshot(), workspaceId) === undefined
}

/**
 * Chooses the ending of the label's text key. `MacIntel` gives `mac`, `Linux x86_64` gives
 * `linux`, and whatever matches neither, such as `Win32`, gives `windows`.
 */
function fileManager(): 'mac' | 'linux' | 'windows' {
  const platform = navigator.platform.toLowerCase()
  if (platform.startsWith('darwin') || platform.startsWith('mac')) return 'mac'
  return platform.includes('linux') ? 'linux' : 'windows'
}
