import type { SnapshotStore } from '@kestrove-ai/kvr-client-store'
import { useStore } from '@kestrove-ai/kvr-client-store'
import { Toast } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ComponentType } from 'react'
import { useCallback, useEffect, useSyncExternalStore } from 'react'
import type { SlotRegistry } from './slot-registry.ts'
import { SlotRoot } from './slot-view.tsx'

/** Entries of `root` from this priority on only fill in while there is no frame. */
const STAND_IN_PRIORITY = 1000

export interface Notice {
  /** Tells two notices of the same text apart. */
  serial: number
  text: string
}

interface PageProps {
  registry: SlotRegistry
  notice: SnapshotStore<Notice | null>
  ContextMenu: ComponentType
  /** The frame is on the page for the first time, or again. */
  onFrame: () => void
}

export function Page({ registry, notice, ContextMenu, onFrame }: PageProps) {
  const framed = useSyncExternalStore(
    useCallback((listener) => registry.subscribe('root', listener), [registry]),
    () => hasFrame(registry),
  )
  useEffect(() => {
    if (framed) onFrame()
  }, [framed, onFrame])
  const shown = useStore(notice)
  return (
    <SlotRoot registry={registry}>
      <ContextMenu />
      {shown && <Toast key={shown.serial} text={shown.text} onDone={() => notice.set(null)} />}
    </SlotRoot>
  )
}

export function hasFrame(registry: SlotRegistry): boolean {
  return registry.entries('root').some(({ options }) => (options.priority ?? 0) < STAND_IN_PRIORITY)
}
