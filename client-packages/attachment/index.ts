/*
 * Adds the attachment styles to the page as soon as the module loads, and places the image and
 * composer components in the host's slots once `apply` is called. Each registration runs in a
 * `ctx.effect` of its own, under its own label.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import type {} from '@kestrove-ai/kvr-client-ui-conversation/client'
import { addStylesOnce } from '../styles.ts'
import railCss from './AttachmentRail.css?inline'
import composerCss from './ComposerAttachments.css?inline'
import { ComposerAttachments } from './composer-attachments.tsx'
import overlayCss from './DropOverlay.css?inline'
import cardCss from './FileCard.css?inline'
import { IMAGES_CONTENT, MessageImages, MessageImagesContent } from './image-gallery.tsx'
import imageCss from './MessageImage.css?inline'

const PACKAGE = '@kestrove-ai/kvr-client-ui-attachment'
const TEXTS = 'conversation'

export const inject = ['slots', 'fileDrag']

addStylesOnce(PACKAGE, 'AttachmentRail', railCss)
addStylesOnce(PACKAGE, 'DropOverlay', overlayCss)
addStylesOnce(PACKAGE, 'FileCard', cardCss)
addStylesOnce(PACKAGE, 'ComposerAttachments', composerCss)
addStylesOnce(PACKAGE, 'MessageImage', imageCss)

/** Shows what a message under way carries, and the images of those that were sent. */
export function apply(ctx: PageContext): void {
  const { slots, fileDrag } = ctx
  // The content of the images is registered as a factory, and it is here that the drag actions are
  // handed in; the four image slots at the end register without them.
  ctx.effect(
    () =>
      slots.registerFactory(
        IMAGES_CONTENT,
        { locale: TEXTS, inject: () => ({ fileDrag: fileDrag.actions }) },
        MessageImagesContent,
      ),
    'ui-attachment: images',
  )
  const composer = 'conversation.input.attachments'
  ctx.effect(
    () =>
      slots.inject(composer, () =>
        slots.register(
          { name: composer, locale: TEXTS, inject: () => ({ readFileDrag: fileDrag.read }) },
          ComposerAttachments,
        ),
      ),
    'ui-attachment: composer',
  )
  // These places share one component and one priority and differ only by name, so a further place
  // for images needs no more than its name in this list.
  for (const name of [
    'conversation.chat.message.images',
    'conversation.chat.user.images',
    'conversation.trajectory.images',
    'tool.call.images',
  ])
    ctx.effect(
      () => slots.inject(name, () => slots.register({ name, priority: 100 }, MessageImages)),
      `ui-attachment: ${name}`,
    )
}
