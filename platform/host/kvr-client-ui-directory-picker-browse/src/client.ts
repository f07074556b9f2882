import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { dictionaries } from './dictionaries.ts'
import css from './directory-flow.css?inline'
import { DirectoryFlow } from './directory-flow.tsx'

/** Where someone adds a workspace. */
const SURFACES = [
  'sidebar.workspaces.directoryFlow',
  'conversation.hero.workspace.directoryFlow',
  'workspace.picker.directoryFlow',
]

export const inject = ['slots', 'locale', 'remote.directoryPicker']

export function apply(ctx: PageContext): void {
  const { slots, locale } = ctx
  const { list, createDirectory } = ctx.remote.directoryPicker
  ctx.effect(
    () => installStyles('@kestrove-ai/kvr-client-ui-directory-picker-browse', 'flow', css),
    'directory picker: styles',
  )
  ctx.effect(() => locale.register('directoryPicker', dictionaries), 'directory picker: texts')
  for (const name of SURFACES) {
    ctx.effect(
      () =>
        slots.inject(name, () =>
          slots.register({ name, locale: 'directoryPicker', inject: () => ({ list, createDirectory }) }, DirectoryFlow),
        ),
      `directory picker: ${name}`,
    )
  }
}
