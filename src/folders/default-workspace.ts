import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type {} from '@kestrove-ai/kvr-connection'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { WorkspaceRegistry } from '@kestrove-ai/kvr-workspace'
import type { Context } from '@kestrove-ai/ravlin'

export const DEFAULT_WORKSPACE_PATH = '/api/desktop/default-workspace'

const TITLE = '默认工作区'

export interface DefaultWorkspaceOptions {
  /** Whether workspaces may lie there at all. The user may be asked. */
  validateDirectory(folder: string): Promise<boolean>
  reportError(cause: unknown): void
  /** The host's own unless given. */
  home?: string
}

type Registry = Pick<WorkspaceRegistry, 'list' | 'create'>

/** Gives a person who has no workspace one to begin with. The start goes on without it, too. */
export async function ensureDefaultWorkspace(registry: Registry, options: DefaultWorkspaceOptions): Promise<void> {
  // Another host of the same home may add one at any time.
  const isNeeded = () => registry.list().length === 0
  const folder = folderOf(options)
  try {
    if (!isNeeded() || !(await options.validateDirectory(folder)) || !isNeeded()) return
    await mkdir(folder, { recursive: true })
    if (isNeeded()) await registry.create(folder, TITLE)
  } catch (cause) {
    options.reportError(cause)
  }
}

/** Brings the default workspace back whenever the page asks for it. */
export function applyDefaultWorkspaceRoute(ctx: Context, options: DefaultWorkspaceOptions): void {
  ctx.inject(['connection', 'workspaceRegistry'], (scope) => {
    const ending = new AbortController()
    let preparing: Promise<string | undefined> | undefined
    const answer = async () => {
      // Everybody who asks meanwhile gets the same answer.
      preparing ??= prepareDefaultWorkspace(scope.workspaceRegistry, options, ending.signal).finally(() => {
        preparing = undefined
      })
      try {
        const folder = await preparing
        if (folder === undefined) return new Response(null, { status: 409 })
        return Response.json({ path: folder }, { headers: { 'cache-control': 'no-store' } })
      } catch {
        return new Response(null, { status: 503 })
      }
    }
    scope.effect(() => {
      const route = { path: DEFAULT_WORKSPACE_PATH, methods: ['POST'], requestBody: 'buffered', fetch: answer } as const
      const unregister = scope.connection.fetch.register(route)
      return async () => {
        unregister()
        ending.abort()
        await preparing?.catch(() => undefined)
      }
    }, 'kvr-plugin-desktop: default workspace route')
  })
}

/** Answers its path, or nothing when the folder was refused. A failure is reported, unless the plugin is on its way out. */
export async function prepareDefaultWorkspace(
  registry: Registry,
  options: DefaultWorkspaceOptions,
  signal: AbortSignal,
): Promise<string | undefined> {
  try {
    const folder = folderOf(options)
    signal.throwIfAborted()
    if (!(await options.validateDirectory(folder))) return undefined
    signal.throwIfAborted()
    await mkdir(folder, { recursive: true })
    signal.throwIfAborted()
    return (await registry.create(folder, TITLE)).path
  } catch (cause) {
    if (!signal.aborted) options.reportError(cause)
    throw cause
  }
}

function folderOf({ home = resolveKvrHome() }: DefaultWorkspaceOptions): string {
  return path.join(home, 'workspaces', 'default')
}
