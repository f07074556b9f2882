/*
 * Opens the desktop's own dialog for a new workspace and reports how it ended. The dialog is a
 * global that can come and go, and a window event makes the hooks look again. Each opening has its
 * own AbortController, whose signal decides whether the answer still counts.
 */
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { messageOf } from '../model/host-errors.ts'
import type { CreateWorkspace } from '../model/surfaces.ts'
import { DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT } from '../model/workspace-folders-contract.ts'

/** Whether the desktop has a dialog of its own for new workspaces. */
export function useDesktopCreateProjectAvailable(): boolean {
  return useSyncExternalStore(subscribe, () => globalThis.__KVR_DESKTOP_CREATE_PROJECT__ !== undefined)
}

interface Outcome {
  createWorkspace: CreateWorkspace
  onPick: (workspaceId: string) => void
  onError: (message: string) => void
}

/** The desktop's dialog, opened by one component. It closes when that goes away. */
export function useDesktopCreateProject({ createWorkspace, onPick, onError }: Outcome) {
  const available = useDesktopCreateProjectAvailable()
  const [isOpen, setOpen] = useState(false)
  const request = useRef<AbortController>(undefined)
  // The cleanup runs at unmount and when `available` turns false. It has to reset `isOpen` itself,
  // because an aborted `open` leaves that alone.
  useEffect(() => {
    if (!available) return
    return () => {
      request.current?.abort()
      setOpen(false)
    }
  }, [available])

  return {
    isOpen,
    async open(returnFocusTo?: HTMLElement | null): Promise<void> {
      // A second opening replaces the first, whose late answer then neither picks, reports an
      // error nor closes the new one.
      request.current?.abort()
      request.current = new AbortController()
      // Whatever an aborted request still answers is of no interest.
      const { signal } = request.current
      setOpen(true)
      try {
        const dialog = globalThis.__KVR_DESKTOP_CREATE_PROJECT__
        // Without a dialog this gives undefined: nothing is picked and `isOpen` goes back to
        // false.
        const workspace = await dialog?.open({ signal, returnFocusTo, commit: createWorkspace })
        if (workspace && !signal.aborted) onPick(workspace.workspaceId)
      } catch (error) {
        if (!signal.aborted) onError(messageOf(error))
      }
      if (!signal.aborted) setOpen(false)
    },
  }
}

function subscribe(listener: () => void): () => void {
  window.addEventListener(DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT, listener)
  return () => window.removeEventListener(DESKTOP_CREATE_PROJECT_AVAILABILITY_EVENT, listener)
}
