import type {} from '@kestrove-ai/kvr-connection'
import { createDirectory } from '@kestrove-ai/kvr-host-directory-picker-auto'
import type { Context } from '@kestrove-ai/ravlin'
import { browse } from './browse.ts'

export const name = 'directory-picker-browse'
export const inject = ['remotes']

/** The remote `directoryPicker` without a dialog of the system: the page shows the folders itself. */
export function apply(ctx: Context): void {
  ctx.effect(
    () =>
      ctx.remotes.register('directoryPicker', {
        list: (_call, path?: unknown) => browse(path),
        createDirectory: (_call, parent: unknown, name: unknown) => createDirectory(parent, name),
      }),
    'directory picker',
  )
}
