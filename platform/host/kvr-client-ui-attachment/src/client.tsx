/*
 * Puts `ComposerAttachments` into the composer's slot for attachments and installs its styles,
 * each as an effect of the page context. The component gets `fileDrag.read` from here, which lets
 * it turn a drag that began on the page into a file.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-ui-conversation/client'
import { installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import css from './attachments.css?inline'
import { ComposerAttachments } from './composer-attachments.tsx'

const SLOT = 'conversation.input.attachments'

export const inject = ['slots', 'fileDrag']

export function apply(ctx: PageContext): void {
  ctx.effect(() => installStyles('@kestrove-ai/kvr-client-ui-attachment', 'composer', css), 'ui-attachment: styles')
  ctx.effect(
    () =>
      ctx.slots.inject(SLOT, () =>
        ctx.slots.register(
          { name: SLOT, locale: 'conversation', inject: () => ({ readFileDrag: ctx.fileDrag.read }) },
          ComposerAttachments,
        ),
      ),
    'ui-attachment: composer',
  )
}
