import type { Context } from '@kestrove-ai/ravlin'
import { FiberState } from '@kestrove-ai/ravlin'

/** Whether the whole host is on its way out, and not only one of its plugins. */
export function isHostEnding({ root }: Context): boolean {
  return root.fiber.state === FiberState.unloading
}
