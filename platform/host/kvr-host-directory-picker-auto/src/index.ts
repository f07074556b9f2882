import type {} from '@kestrove-ai/kvr-connection'
import type { Context } from '@kestrove-ai/ravlin'
import { createDirectory, listDirectory } from './browse.ts'
import { pickDirectory } from './native-dialog.ts'

export { createDirectory, type DirectoryListing, listDirectory } from './browse.ts'

export const name = 'directory-picker'
export const inject = ['remotes', 'subprocess']

/** The remote `directoryPicker`: a dialog of the system where there is one, and a way to browse without. */
export function apply(ctx: Context): void {
  ctx.effect(
    () =>
      ctx.remotes.register('directoryPicker', {
        pick: ({ signal }) => pickDirectory(ctx.subprocess, signal),
        list: (_call, path?: unknown) => listDirectory(path),
        createDirectory: (_call, parent: unknown, name: unknown) => createDirectory(parent, name),
      }),
    'directory picker',
  )
}
