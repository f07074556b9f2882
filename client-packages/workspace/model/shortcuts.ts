import type { PageContext, Shortcut, ShortcutAnswer } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import type { Texts } from '../texts/en.ts'
import { forkFailureOf } from './host-errors.ts'
import { type ForkFailure, NS } from './requests.ts'
import { mainSessionId, type SessionSummary } from './session-model.ts'
import type { WorkspaceShortcutControls } from './shortcut-controls.ts'
import type { UiWorkspaceService } from './ui-workspace-service.ts'

type Modifier = 'primary' | 'alt' | 'shift'

interface Command extends Pick<Shortcut, 'id' | 'aliases' | 'resolve'> {
  /** Key of its text. */
  label: string
  code: string
  desktop: readonly Modifier[]
  /** A browser keeps the plain keys for itself. */
  web: readonly Modifier[]
}

/** The open drawer that the sidebar is in a narrow window. */
const SIDEBAR_MODAL = 'sidebar'

/** Keys for what the sidebar offers. They work wherever the user is, with the conversation in the main view. */
export function installWorkspaceShortcuts(
  ctx: PageContext,
  navigation: Pick<UiWorkspaceService, 'startSession' | 'forkSession'>,
  controls: WorkspaceShortcutControls,
  archiveSession: (sessionId: string) => void,
  forkFailed: (reason: ForkFailure) => void,
): void {
  const t = ctx.locale.bind<Texts>(NS)
  const blocked = (reason: string): ShortcutAnswer => ({ status: 'blocked', reason: t(reason) })
  const handled = (run: () => void): ShortcutAnswer => ({ status: 'handled', run })
  const withCurrent = (answer: (session: SessionSummary) => ShortcutAnswer) => {
    const sessions = ctx.sessions.list.getSnapshot()
    const current = sessions.byId[mainSessionId(sessions) ?? '']
    return current ? answer(current) : blocked('shortcut.noSession')
  }
  const fork = async (sessionId: string) => {
    try {
      await navigation.forkSession(sessionId)
    } catch (error) {
      forkFailed(forkFailureOf(error))
    }
  }

  const commands: Command[] = [
    {
      id: 'session.new',
      label: 'session.new',
      aliases: ['new session', 'new chat'],
      code: 'KeyN',
      desktop: ['primary'],
      web: ['primary', 'alt'],
      resolve: () => handled(() => void navigation.startSession()),
    },
    {
      id: 'session.search',
      label: 'search.sessions.aria',
      aliases: ['search sessions'],
      code: 'KeyK',
      desktop: ['primary'],
      web: ['primary', 'alt'],
      resolve: () => handled(controls.search),
    },
    {
      id: 'workspace.add',
      label: 'workspace.add',
      aliases: ['add workspace', 'open folder'],
      code: 'KeyO',
      desktop: ['primary'],
      web: ['primary', 'alt'],
      resolve() {
        if (!ctx.slots.entries('sidebar.workspaces.directoryFlow').length) return blocked('shortcut.noPicker')
        return controls.state.getSnapshot().directoryBusy ? blocked('shortcut.directoryBusy') : handled(controls.add)
      },
    },
    {
      id: 'session.rename',
      label: 'rename.session.title',
      aliases: ['rename session'],
      code: 'KeyG',
      desktop: ['primary', 'alt'],
      web: ['primary', 'alt'],
      resolve: ({ modal = SIDEBAR_MODAL }) =>
        withCurrent(({ id, blank, title }) =>
          blank || modal !== SIDEBAR_MODAL || ctx.layout.panelInfo.getSnapshot().activePanelId !== null
            ? blocked('shortcut.noSession')
            : handled(() => controls.rename(id, title?.trim() ?? '')),
        ),
    },
    {
      id: 'session.fork',
      label: 'menu.fork',
      aliases: ['fork session'],
      code: 'KeyF',
      desktop: ['primary', 'alt'],
      web: ['primary', 'shift'],
      resolve: () =>
        withCurrent(({ id, blank }) => (blank ? blocked('shortcut.noCompletedTurn') : handled(() => void fork(id)))),
    },
    {
      id: 'session.archive',
      label: 'menu.archiveSession',
      aliases: ['archive session'],
      code: 'KeyA',
      desktop: ['primary', 'shift'],
      web: ['primary', 'alt'],
      resolve: () => withCurrent(({ id }) => handled(() => archiveSession(id))),
    },
  ]
  for (const { id, label, aliases, code, resolve, ...modifiers } of commands) {
    const desktop = { code, modifiers: modifiers.desktop }
    const web = { code, modifiers: modifiers.web }
    const shortcut: Shortcut = {
      id,
      label: () => t(label),
      aliases,
      defaults: {
        'desktop:macos': desktop,
        'desktop:windows': desktop,
        'desktop:linux': desktop,
        'web:macos': web,
        'web:windows': web,
      },
      regions: ['page', 'editable'],
      modals: [SIDEBAR_MODAL],
      resolve,
    }
    ctx.effect(() => ctx.shortcuts.register(shortcut), `ui-workspace: ${id}`)
  }
}
