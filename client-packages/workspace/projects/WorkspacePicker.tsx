/*
 * Lets somebody pick a workspace from a menu or make a new one from a folder. The pick flow reads
 * the workspace list, decides between showing the menu and going straight to adding, and hands the
 * chosen or created id to `onPick`. A new workspace comes from the desktop's dialog if there is
 * one, otherwise from a folder flow rendered in a slot, whose path goes to `createWorkspace`. The
 * picker is closed before either of them starts, so their progress and errors are kept in state
 * here and outlast `open`. Failures of both are shown in the same modal.
 */
import type { SlotProps, Translate } from '@kestrove-ai/kvr-client'
import { Button, Menu, type MenuItem, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import Folder from 'lucide-react/icons/folder'
import Plus from 'lucide-react/icons/plus'
import {
  type ComponentProps,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useMemo,
  useState,
} from 'react'
import { pickerStyles } from '../kit/style-modules.ts'
import { workspaceDisplayTitle } from '../model/folder-names.ts'
import { messageOf } from '../model/host-errors.ts'
import { distinguishingPathSuffixes } from '../model/path-suffixes.ts'
import type { CreateWorkspace, PickerProps } from '../model/surfaces.ts'
import { desktopWorkspaceReason, useDesktopWorkspaces } from '../model/workspace-availability.ts'
import type { Texts } from '../texts/en.ts'
import { useDesktopCreateProject, useDesktopCreateProjectAvailable } from './desktop-create-project.ts'

/** What the component that finds a folder gets. */
export interface DirectoryFlowOwner {
  open: boolean
  /** The folder that was picked is being made a workspace. */
  busy: boolean
  /**
   * Returns at once. The flow stays open with `busy` set until the creation has succeeded or
   * failed.
   */
  onPicked: (path: string) => void
  onCancel: () => void
  /**
   * Ends the flow too: `open` becomes false, and the message goes through `t` into the error
   * modal.
   */
  onError: (message: string) => void
}

/** What the component around a picker decides. */
interface PickerOwner {
  open: boolean
  /**
   * The menu hangs on this element, and the desktop's dialog gets it as the place to return the
   * focus to. Without an element the menu is put at half the window's width and a third of its
   * height.
   */
  anchorRef?: RefObject<HTMLElement | null>
  selectedId?: string
  /** Goes to a new workspace at once, whatever others there are. */
  addOnly?: boolean
  /**
   * Can come after `onClose`: the id of a new workspace is known only when its creation is done,
   * long after the picker was closed for it.
   */
  onPick: (workspaceId: string) => void
  /** Has to end in `open` being false. */
  onClose: () => void
}

interface PickFlowProps extends PickerOwner {
  t: Translate<Texts>
  useWorkspaces: SlotProps['useWorkspaces']
  createWorkspace: CreateWorkspace
  /** Whether somebody can find a folder for us. */
  useDirectoryFlow: () => boolean
  renderDirectoryFlow: (owner: DirectoryFlowOwner) => ReactNode
  /**
   * Hears the value at mount and then each change.
   */
  onBusyChange?: (busy: boolean) => void
  side?: ComponentProps<typeof Menu>['side']
}

/**
 * Stands among the workspace ids in the menu, so no workspace may have this id: `onSelect` tells
 * adding from picking by it alone.
 */
const ADD_WORKSPACE = '::add-workspace'

export function WorkspacePicker(props: PickerProps & PickerOwner) {
  return surfaceFlow(props, 'conversation.hero.workspace.directoryFlow')
}

export function WorkspacePickerFactory(props: PickerProps & PickerOwner) {
  return surfaceFlow(props, 'workspace.picker.directoryFlow')
}

/**
 * The two pickers differ only in the slot that finds the folder. Props are handed on by name, so a
 * further one reaches the flow only when it is added to this list.
 */
function surfaceFlow({ renderSlot, ...props }: PickerProps & PickerOwner, directoryFlow: string) {
  return (
    <WorkspacePickFlow
      t={props.t}
      open={props.open}
      anchorRef={props.anchorRef}
      useWorkspaces={props.useWorkspaces}
      createWorkspace={props.createWorkspace}
      useDirectoryFlow={props.useDirectoryFlow}
      selectedId={props.selectedId}
      addOnly={props.addOnly}
      onPick={props.onPick}
      onClose={props.onClose}
      renderDirectoryFlow={(owner) => renderSlot(directoryFlow, { ...owner })}
    />
  )
}

/** The menu of workspaces, and the way to a new one. With nothing to choose from it goes there at once. */
export function WorkspacePickFlow(props: PickFlowProps) {
  const { t, open, anchorRef, useWorkspaces, createWorkspace, useDirectoryFlow, renderDirectoryFlow } = props
  const { onPick, onClose, addOnly = false, onBusyChange, side, selectedId } = props
  const phase = useWorkspaces((list) => list.phase)
  const isEmpty = useWorkspaces(({ items }) => !items.length)
  const canBrowse = useDirectoryFlow()
  const canCreate = useDesktopCreateProjectAvailable()
  const [browsing, setBrowsing] = useState(false)
  const [adopting, setAdopting] = useState(false)
  const [failure, setFailure] = useState<string>()
  const desktop = useDesktopCreateProject({ createWorkspace, onPick, onError: setFailure })
  // Covers the folder flow, the creation after it and the desktop's dialog. While it is true the
  // menu's entries are disabled and the effect below starts nothing.
  const busy = browsing || adopting || desktop.isOpen

  // Also the retry of the error modal, which is why the old failure is cleared here.
  const browse = () => {
    onClose()
    setFailure(undefined)
    setBrowsing(true)
  }
  // The desktop's dialog goes before the folder flow when both are there.
  const add = () => {
    if (!canCreate) return browse()
    onClose()
    setFailure(undefined)
    void desktop.open(anchorRef?.current)
  }
  // The folder flow stays open while the workspace is made and closes on success and failure
  // alike. An error thrown by `onPick` lands in the modal too, as it is called inside the `try`.
  const adopt = async (path: string) => {
    setAdopting(true)
    try {
      const { workspaceId } = await createWorkspace({ path })
      onPick(workspaceId)
    } catch (error) {
      setFailure(messageOf(error))
    }
    setBrowsing(false)
    setAdopting(false)
  }

  const canAdd = canBrowse || canCreate
  const listsWorkspaces = !addOnly && !isEmpty
  // A list that is still loading is empty too, so emptiness counts only once the phase is `ready`;
  // `addOnly` need not wait for it. With no items and `canAdd` true, `pending` gives false and the
  // menu shows its loading line, while `ready` gives true and adding starts.
  const onlyAdds = canAdd && !listsWorkspaces && (addOnly || phase === 'ready')
  // `add` is a new function at each render. As an effect event it is up to date without being a
  // dependency that would run the effect each time.
  const addAtOnce = useEffectEvent(add)
  // Runs again when `busy` ends. By then `onClose` must have made `open` false, otherwise a
  // cancelled flow would start anew at once.
  useEffect(() => {
    if (open && onlyAdds && !busy) addAtOnce()
  }, [open, onlyAdds, busy])
  const reportBusy = useEffectEvent((now: boolean) => onBusyChange?.(now))
  useEffect(() => reportBusy(busy), [busy])
  // The folder flow can vanish while it is open. Nobody could then cancel it, and `busy` would
  // stay true for good.
  useEffect(() => {
    if (!canBrowse) setBrowsing(false)
  }, [canBrowse])

  return (
    <>
      {open && !onlyAdds && (listsWorkspaces || canAdd) && (
        <WorkspaceMenu
          // The focus would stay behind when the first workspaces come.
          key={String(listsWorkspaces)}
          t={t}
          useWorkspaces={useWorkspaces}
          listsWorkspaces={listsWorkspaces}
          canAdd={canAdd}
          busy={busy}
          selectedId={selectedId}
          anchorRef={anchorRef}
          side={side}
          onPick={onPick}
          onClose={onClose}
          onAdd={add}
        />
      )}
      {renderDirectoryFlow({
        open: browsing,
        busy: adopting,
        onPicked: (path) => void adopt(path),
        onCancel: () => setBrowsing(false),
        onError(message) {
          setBrowsing(false)
          setFailure(message)
        },
      })}
      <Modal
        open={failure !== undefined}
        title={t('folderError.title')}
        closeLabel={t('close')}
        onClose={() => setFailure(undefined)}
        footer={
          <>
            <Button data-modal-autofocus className={pickerStyles.modalAction} onClick={() => setFailure(undefined)}>
              {t('cancel')}
            </Button>
            <Button look="primary" className={pickerStyles.modalAction} disabled={!canBrowse} onClick={browse}>
              {t('folderError.retry')}
            </Button>
          </>
        }
      >
        <div role="alert" className={pickerStyles.modalError}>
          {failure && t(failure)}
        </div>
      </Modal>
    </>
  )
}

/**
 * `open` is left out because the menu is mounted only while it is open.
 */
interface MenuProps extends Omit<PickerOwner, 'open'>, Pick<PickFlowProps, 't' | 'useWorkspaces' | 'side'> {
  listsWorkspaces: boolean
  canAdd: boolean
  busy: boolean
  onAdd: () => void
}

/**
 * The entry for adding is the footer below listed workspaces, or the only item when none are
 * listed.
 */
function WorkspaceMenu(props: MenuProps) {
  const { t, useWorkspaces, listsWorkspaces, canAdd, busy, selectedId, anchorRef, side, onPick, onClose, onAdd } = props
  const { items, phase } = useWorkspaces()
  const folders = useDesktopWorkspaces()
  const defaultName = t('workspace.defaultName')
  const workspaces = useMemo(() => {
    const shown = items.map(({ workspaceId: id, title, path }) => ({
      id,
      title: workspaceDisplayTitle(title, defaultName),
      path,
    }))
    // Worked out over the whole list, since what tells one path apart depends on the others. A
    // workspace with no suffix in the map keeps its plain title.
    const suffixes = distinguishingPathSuffixes(shown)
    return shown.map((workspace) => ({ ...workspace, suffix: suffixes.get(workspace.id) }))
  }, [items, defaultName])

  const adding: MenuItem[] = canAdd
    ? [{ id: ADD_WORKSPACE, label: t('menu.addWorkspace'), icon: <Plus size={16} aria-hidden />, disabled: busy }]
    : []
  // A reason from the desktop disables the entry and takes the place of the path suffix: the title
  // `Docs` with the reason `offline` reads `Docs · offline`.
  const choices = workspaces.map(({ id, title, path, suffix }): MenuItem => {
    const reason = desktopWorkspaceReason(folders, id)
    return {
      id,
      label: reason ? (
        `${title} · ${reason}`
      ) : suffix ? (
        <Disambiguated title={title} path={path} suffix={suffix} />
      ) : (
        title
      ),
      icon: <Folder size={16} aria-hidden />,
      selected: id === selectedId,
      disabled: busy || reason !== undefined,
    }
  })
  return (
    <Menu
      label={t('section.workspaces')}
      anchor={anchorRef?.current ?? { x: innerWidth / 2, y: innerHeight / 3 }}
      side={side}
      items={listsWorkspaces ? choices : adding}
      footer={listsWorkspaces ? adding : undefined}
      onSelect={(id) => (id === ADD_WORKSPACE ? onAdd() : onPick(id))}
      onClose={onClose}
    >
      {phase === 'pending' && (
        <p role="status" className={pickerStyles.menuStatus}>
          {t('picker.loading')}
        </p>
      )}
    </Menu>
  )
}

/**
 * The whole path is in the tooltip. The space between the spans keeps title and suffix two words
 * when read as text.
 */
function Disambiguated({ title, path, suffix }: { title: string; path: string; suffix: string }) {
  return (
    <span className={pickerStyles.disambiguated} title={path}>
      <span className={pickerStyles.title}>{title}</span> <span className={pickerStyles.pathSuffix}>{suffix}</span>
    </span>
  )
}
