/*
 * Shows the present failure text as a toast, or nothing without one; the text as key mounts a new
 * toast for a different message.
 */
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import { Toast, WarningIcon } from '@kestrove-ai/kvr-client-ui-primitives'

export function Notice({
  useNotice,
  dismiss,
}: SlotProps & HooksOf<{ notice: ExternalStore<string> }> & { dismiss: () => void }) {
  const text = useNotice()
  return text && <Toast key={text} text={text} look="error" icon={<WarningIcon />} holdMs={6000} onDone={dismiss} />
}
