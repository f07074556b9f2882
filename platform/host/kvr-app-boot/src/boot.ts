import { Context, FiberState } from '@kestrove-ai/ravlin'
import type { LoaderPatch, LoaderRow } from '@kestrove-ai/ravlin-plugin-loader'
import { Loader } from '@kestrove-ai/ravlin-plugin-loader'
import { composeEntries } from './compose.ts'
import { readRootRows } from './patches.ts'

/**
 * Starts one host: `prepare` puts the launcher's services into the root context, then the composed
 * plugins load. Answers that root. After a failure everything is disposed, as fast as the plugins do it.
 */
export async function boot(
  app: string,
  rootConfig: string,
  patches: readonly LoaderPatch[],
  prepare: (root: Context) => Promise<void>,
  bareModuleBaseUrl: string,
): Promise<Context> {
  const root = new Context(app)
  try {
    const rows: LoaderRow[] = composeEntries([[{ insert: readRootRows(app, rootConfig) }], patches])
    await prepare(root)
    await new Loader(root, { rootConfig, bareModuleBaseUrl }).load(rows)
    if (root.fiber.state !== FiberState.active) throw new Error(`${app}: the host was stopped while it started`)
    return root
  } catch (error) {
    // The caller needs the reason, also when a plugin never stops. What fails to stop is in the log.
    void root.fiber.dispose().catch(() => undefined)
    throw error
  }
}
