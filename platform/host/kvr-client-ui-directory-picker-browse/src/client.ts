/*
 * Puts the folder picker into three places of the page. Styles and texts are installed at once,
 * while the picker itself is registered only when the host's directory remote is there.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import css from './directory-flow.css?inline'
import { DirectoryFlow } from './directory-flow.tsx'
import { dictionaries } from './texts.ts'

/** Where someone adds a workspace. */
const SURFACES = [
  'sidebar.workspaces.directoryFlow',
  'conversation.hero.workspace.directoryFlow',
  'workspace.picker.directoryFlow',
]

/**
 * The directory remote is left out here, since `apply` waits for it separately.
 */
export const inject = ['slots', 'locale']

export function apply(ctx: PageContext): void {
  ctx.effect(
    () => installStyles('@kestrove-ai/kvr-client-ui-directory-picker-browse', 'flow', css),
    'directory picker: styles',
  )
  ctx.effect(() => ctx.locale.register('directoryPicker', dictionaries), 'directory picker: texts')
  // A host without folders to show is no reason for the page to wait.
  ctx.inject(['remote.directoryPicker'], (scope) => {
    const { slots, remote } = scope
    // Both are taken off their object, so neither may rely on `this`.
    const { list, createDirectory } = remote.directoryPicker
    const register = (name: string) =>
      slots.register({ name, locale: 'directoryPicker', inject: () => ({ list, createDirectory }) }, DirectoryFlow)
    for (const name of SURFACES)
      scope.effect(() => slots.inject(name, () => register(name)), `directory picker: ${name}`)
  })
}
