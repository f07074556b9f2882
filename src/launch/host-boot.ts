import { boot } from '@kestrove-ai/kvr-app-boot'
import type { Context } from '@kestrove-ai/ravlin'
import { withinTime } from '../common/within-time.ts'

/** Many times what plugins need on a slow machine. Nobody waits longer for a window. */
const HOST_BOOT_TIMEOUT_MS = 60_000

/** Boots the host. A plugin that never finishes loading fails the start by its name, instead of holding it for ever. */
export async function bootInTime(
  [app, rootConfig, patches, prepare, bareModuleBaseUrl]: Parameters<typeof boot>,
  timeoutMs = HOST_BOOT_TIMEOUT_MS,
): Promise<Context> {
  let root: Context | undefined
  const prepareRoot = (ctx: Context) => {
    root = ctx
    return prepare(ctx)
  }
  const host = await withinTime(boot(app, rootConfig, patches, prepareRoot, bareModuleBaseUrl), timeoutMs)
  if (host) return host
  const loading = root?.get('loader')?.entries.filter(({ importing, fiber }) => importing || fiber?.inertia) ?? []
  throw new Error(
    `${app}: plugins did not finish loading within ${timeoutMs}ms: ${loading.map(({ id }) => id).join(', ')}`,
  )
}
