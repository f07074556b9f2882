import { useEffect, useEffectEvent } from 'react'

declare global {
  /** Put there by an application around the page that asks in a dialog of the system. Null when the user cancels. */
  var __KVR_DESKTOP_PICK_DIRECTORY__: (() => Promise<string | null>) | undefined
  /** Whether it allows the folder. It tells the user itself why not. */
  var __KVR_DESKTOP_VALIDATE_DIRECTORY__: ((path: string) => Promise<boolean>) | undefined
}

interface Props {
  onPicked: (path: string) => void
  onCancel: () => void
  onError: (message: string) => void
}

/** Has the dialog open for as long as it is on the page. */
export function SystemDialog({ onPicked, onCancel, onError }: Props) {
  const settle = useEffectEvent((path: string | null) => (path === null ? onCancel() : onPicked(path)))
  const fail = useEffectEvent((error: Error) => onError(error.message))
  useEffect(() => {
    let left = false
    pickAllowed().then(
      (path) => left || settle(path),
      (error) => left || fail(error),
    )
    return () => {
      left = true
    }
  }, [])
  return null
}

async function pickAllowed(): Promise<string | null> {
  const path = await globalThis.__KVR_DESKTOP_PICK_DIRECTORY__!()
  const isAllowed = path === null || ((await globalThis.__KVR_DESKTOP_VALIDATE_DIRECTORY__?.(path)) ?? true)
  return isAllowed ? path : null
}
