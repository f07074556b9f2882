import { workspaceTitle } from '@kestrove-ai/kvr-api-remotes'
import type { SlotProps } from '@kestrove-ai/kvr-client'
import { Menu } from '@kestrove-ai/kvr-client-ui-primitives'
import Folder from 'lucide-react/icons/folder'
import FolderPlus from 'lucide-react/icons/folder-plus'
import { type RefObject, useState } from 'react'

export interface PickerServices {
  /** The folder picked in the system's own dialog; null when it was cancelled, nothing when there is no dialog. */
  pickFolder: () => Promise<string | null | undefined>
  /** The id of the workspace for this folder; nothing when it failed, which is told elsewhere. */
  addWorkspace: (path: string) => Promise<string | undefined>
  failed: (message: string) => void
}

interface Owner {
  open: boolean
  anchorRef: RefObject<HTMLElement | null>
  selectedId?: string
  onPick: (workspaceId: string) => void
  onClose: () => void
}

/** Finds a folder within the page. */
export const DIRECTORY_FLOW = 'conversation.hero.workspace.directoryFlow'
const ADD = '+'

/** The menu of workspaces for a new conversation, and the way to a new one. */
export function WorkspacePicker(props: SlotProps & PickerServices & Owner) {
  const {
    t,
    useWorkspaces,
    open,
    anchorRef,
    selectedId,
    onPick,
    onClose,
    pickFolder,
    addWorkspace,
    failed,
    renderSlot,
  } = props
  const items = useWorkspaces((state) => state.items)
  const [browsing, setBrowsing] = useState(false)

  const add = async (path: string) => {
    const workspaceId = await addWorkspace(path)
    if (workspaceId) onPick(workspaceId)
  }
  const choose = async (id: string) => {
    if (id !== ADD) return onPick(id)
    const path = await pickFolder()
    if (path) await add(path)
    else if (path === undefined) setBrowsing(true)
  }

  return (
    <>
      {open && (
        <Menu
          label={t('workspace.choose')}
          anchor={anchorRef.current!}
          items={[
            ...items.map(({ workspaceId, title }) => ({
              id: workspaceId,
              label: workspaceTitle(title, t('workspace.default')),
              icon: <Folder size={14} aria-hidden />,
              selected: workspaceId === selectedId,
            })),
            {
              id: ADD,
              label: t('workspace.add'),
              icon: <FolderPlus size={14} aria-hidden />,
              separatorBefore: items.length > 0,
            },
          ]}
          onSelect={(id) => void choose(id)}
          onClose={onClose}
        />
      )}
      {renderSlot(DIRECTORY_FLOW, {
        open: browsing,
        busy: false,
        onPicked: (path: string) => {
          setBrowsing(false)
          void add(path)
        },
        onCancel: () => setBrowsing(false),
        onError: (message: string) => {
          setBrowsing(false)
          failed(message)
        },
      })}
    </>
  )
}
