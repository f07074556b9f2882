/*
 * Puts the conversation list, the workspace picker and the failure notice into their slots, and
 * offers `uiWorkspace` to other plugins. One MainView decides which conversation is shown, and the
 * shortcut, the list and users of the service all go through it. Two stores link the parts:
 * `notice` carries a failure text to the toast, and `renaming` carries the id of the row being
 * edited from the context menu to the list. The registrations sit in `ctx.effect`, so that they
 * are undone with the plugin.
 */
import { accept } from '@kestrove-ai/kvr-api-remotes'
import type { WorkspacesState } from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore, type ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import { dictionaries } from './dictionaries.ts'
import { MainView } from './main-view.ts'
import { Notice } from './notice.tsx'
import { SessionList, type SessionListServices } from './session-list.tsx'
import css from './workspace.css?inline'
import { DIRECTORY_FLOW, type PickerServices, WorkspacePicker } from './workspace-picker.tsx'

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    uiWorkspace: Pick<MainView, 'openSession' | 'startSession'>
  }
  interface RootHooks {
    workspaces: ExternalStore<WorkspacesState>
  }
}

/**
 * `remote.directoryPicker` is not among these: it is looked up when needed, so the plugin also
 * starts where nobody offers it.
 */
export const inject = ['slots', 'locale', 'layout', 'shortcuts', 'contextMenus', 'sessions', 'workspaces']

const NEW_KEYS = { code: 'KeyN', modifiers: ['primary'] } as const

export function apply(ctx: PageContext): void {
  const { slots, sessions, workspaces } = ctx
  const t = ctx.locale.bind('workspace')
  const notice = createSnapshotStore<string>('')
  const renaming = createSnapshotStore<string | null>(null)
  // A rejection ends here as a notice and `undefined`, so callers may drop the promise with `void`
  // or read the result with `?.`.
  const attempt = async <T,>(work: Promise<T>): Promise<T | undefined> => {
    try {
      return await work
    } catch (error) {
      notice.set(error instanceof Error ? error.message : String(error))
      return undefined
    }
  }
  const view = new MainView(ctx, (error) => notice.set(t('createFailed', { message: error.message })))

  ctx.provide('uiWorkspace', view)
  // `follow` returns its own undoing, which ends the subscriptions and releases the conversation
  // that is retained.
  ctx.effect(() => view.follow(), 'ui-workspace: main view')
  ctx.effect(() => slots.provideRoot('workspaces', workspaces.list), 'ui-workspace: workspaces hook')
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-workspace', 'list', css), 'ui-workspace: styles')
  ctx.effect(() => ctx.locale.register('workspace', dictionaries), 'ui-workspace: texts')
  ctx.effect(
    () =>
      ctx.shortcuts.register({
        id: 'session.new',
        label: () => t('session.new'),
        defaults: { 'desktop:macos': NEW_KEYS, 'desktop:windows': NEW_KEYS, 'desktop:linux': NEW_KEYS },
        regions: ['page', 'editable'],
        modals: ['sidebar'],
        // Under any modal but the sidebar the key is passed on. `startSession` reports its own
        // failures, so its promise can be dropped.
        resolve: ({ modal }) =>
          modal && modal !== 'sidebar'
            ? { status: 'pass' }
            : { status: 'handled', run: () => void view.startSession() },
      }),
    'ui-workspace: shortcut',
  )
  ctx.effect(
    () =>
      ctx.contextMenus.register({
        id: 'session.rename',
        target: 'session',
        order: 200,
        // This only marks the row; the list then draws a field in its place and does the renaming.
        resolve: ({ value }) => [
          { id: 'rename', label: t('session.rename'), run: () => renaming.set(value.sessionId) },
        ],
      }),
    'ui-workspace: rename menu item',
  )
  const services: SessionListServices = {
    open: (sessionId) => view.openSession(sessionId),
    rename: (sessionId, title) =>
      void attempt(
        sessions.using(sessionId, 'workspaceOperation', async ({ session }) => {
          accept(await session.rename(title))
        }),
      ),
    setRenaming: renaming.set,
  }
  const picker: PickerServices = {
    failed: notice.set,
    // The picker tells three results apart: a path is added, null means cancelled and ends it, and
    // `undefined`, for a missing service or a failed answer, opens the browser within the page.
    async pickFolder() {
      const answer = await ctx.get('remote.directoryPicker')?.pick()
      return answer?.ok ? answer.value : undefined
    },
    addWorkspace: async (path) => (await attempt(workspaces.create({ path })))?.workspaceId,
  }
  ctx.effect(
    () =>
      slots.inject('sidebar.workspaces', () =>
        slots.register(
          { name: 'sidebar.workspaces', locale: 'workspace', inject: () => ({ ...services, hooks: { renaming } }) },
          SessionList,
        ),
      ),
    'ui-workspace: list',
  )
  ctx.effect(
    () =>
      slots.inject('conversation.hero.workspace', () =>
        slots.register(
          {
            name: 'conversation.hero.workspace',
            locale: 'workspace',
            // The child slot declared next to this is the one that WorkspacePicker draws with
            // `renderSlot`; both must use the same name.
            inject: () => ({ ...picker }),
            children: { [DIRECTORY_FLOW]: { kind: 'single', scope: 'root' } },
          },
          WorkspacePicker,
        ),
      ),
    'ui-workspace: picker',
  )
  ctx.effect(
    () =>
      slots.inject('shell.overlay', () =>
        slots.register(
          {
            name: 'shell.overlay',
            id: 'workspace.notice',
            inject: () => ({ dismiss: () => notice.set(''), hooks: { notice } }),
          },
          Notice,
        ),
      ),
    'ui-workspace: notices',
  )
}
