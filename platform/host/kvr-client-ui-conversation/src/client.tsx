import { accept, HOST_AWAY } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import type {} from '@kestrove-ai/kvr-client-locale/client'
import { createSnapshotStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ModelCatalog } from '@kestrove-ai/kvr-session'
import composerCss from './composer/composer.css?inline'
import { ComposerInputs } from './composer/composer-input.ts'
import { DraftAttachments } from './composer/draft-attachments.ts'
import { fileDrag } from './composer/file-drag.ts'
import css from './conversation.css?inline'
import { createConversation, createUiConversation } from './create-services.ts'
import { ConversationPanel, type PanelHooks, type PanelServices } from './panel.tsx'
import { dictionaries } from './texts.ts'
import { prepareTimeline } from './timeline/lazy-timeline.tsx'

export type { Chat } from './chat.ts'
export type * from './services.ts'
export type { Texts as ConversationTexts } from './texts/en.ts'

const PACKAGE = '@kestrove-ai/kvr-client-ui-conversation'
const WORKSPACE_PICKER = 'conversation.hero.workspace'

export const inject = ['slots', 'locale', 'sessions', 'workspaces', 'inputTriggers', 'connection']

export function apply(ctx: PageContext): void {
  const { slots } = ctx
  const models = createSnapshotStore<ModelCatalog | null>(null)
  const inputs = new ComposerInputs(new DraftAttachments(), ctx.inputTriggers.sources)
  const shown = createUiConversation(ctx.sessions)
  const services: PanelServices = {
    inputs,
    shown,
    binding: (sessionId) => ctx.sessions.binding(sessionId),
    startSession: (workspaceId) => ctx.get('uiWorkspace')?.startSession(workspaceId),
    selectModel: (choice) => void ctx.get('remote.models')?.select(choice),
    openSettings: () => ctx.get('uiSettings')?.open('model'),
    openOutput: async (...output) => accept((await ctx.get('remote.outputs')?.open(...output)) ?? HOST_AWAY),
    allowances: {
      watch(sessionId, hear) {
        const stop = ctx.inject(['remote.allowances'], (scope) => {
          scope.effect(
            () => scope.remote.$watch('allowances', 'list', [sessionId], hear),
            'ui-conversation: allowances',
          )
        })
        return () => void stop()
      },
      takeBack: (...allowance) => void ctx.get('remote.allowances')?.takeBack(...allowance),
    },
  }
  const hooks: PanelHooks = {
    workspaces: ctx.workspaces.list,
    models,
    connection: ctx.connection.state,
    inputSources: ctx.inputTriggers.sources,
    workspacePicker: {
      getSnapshot: () => slots.entries(WORKSPACE_PICKER).length > 0,
      subscribe: (listener) => slots.subscribe(WORKSPACE_PICKER, listener),
    },
  }

  ctx.effect(() => inputs.follow(ctx.sessions.list), 'ui-conversation: drafts of deleted conversations')
  ctx.provide('conversation', createConversation(ctx.sessions, inputs))
  ctx.provide('uiConversation', shown)
  ctx.provide('fileDrag', fileDrag)
  for (const [name, text] of Object.entries({ conversation: css, composer: composerCss }))
    ctx.effect(() => installStyles(PACKAGE, name, text), `ui-conversation: styles of ${name}`)
  ctx.effect(() => prepareTimeline(ctx.get('loader')?.await()), 'ui-conversation: what draws messages')
  ctx.effect(() => ctx.locale.register('conversation', dictionaries), 'ui-conversation: texts')
  ctx.inject(['remote.models'], (scope) =>
    scope.effect(() => scope.remote.$watch('models', 'catalog', [], models.set), 'ui-conversation: models'),
  )
  ctx.effect(
    () =>
      slots.inject('main', () =>
        slots.register(
          {
            name: 'main',
            key: 'conversation',
            locale: 'conversation',
            inject: () => ({ ...services, hooks: { ...hooks } }),
            children: {
              'conversation.chat.assistant-actions': { kind: 'list', scope: 'session', inline: true },
              'conversation.input.attachments': { kind: 'single', scope: 'session' },
              'conversation.input.dock': { kind: 'list', scope: 'session' },
              'conversation.input.overlay': { kind: 'list', scope: 'session' },
              [WORKSPACE_PICKER]: { kind: 'single', scope: 'root' },
            },
          },
          ConversationPanel,
        ),
      ),
    'ui-conversation: panel',
  )
}
