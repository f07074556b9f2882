/*
 * Shows a message of the user: images first, then a paragraph for each text part, then whatever is
 * passed as `children`. Each text is cut into pieces with the help of the sources from the
 * context, and pieces that are references are drawn as marks. Having `children` also marks the
 * message as queued.
 */
import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import type { ContentPart } from '@kestrove-ai/kvr-session'
import { createContext, type ReactNode, useContext } from 'react'
import { sentPieces } from './draft-text.ts'
import { Images } from './images.tsx'
import { ReferenceIcon } from './reference-icon.tsx'
import { useTexts } from './texts.tsx'

/** Who knows the references in what was written. */
export const Sources = createContext<readonly InputSource[]>([])

/** What the user wrote, as it was written. */
export function UserMessageView({ content, children }: { content: readonly ContentPart[]; children?: ReactNode }) {
  const t = useTexts()
  // Parts of other types become empty arrays, which `flatMap` drops, so a message of images alone
  // gets no text block.
  const texts = content.flatMap((part) => (part.type === 'text' ? part.text : []))
  return (
    <article className="kvr-question" aria-label={t('question')} data-queued={children ? true : undefined}>
      <Images content={content} />
      {(texts.length > 0 || children) && (
        <div className="kvr-question-text">
          {texts.map((text, index) => (
            <p key={index}>
              <Words text={text} />
            </p>
          ))}
          {children}
        </div>
      )}
    </article>
  )
}

function Words({ text }: { text: string }) {
  // The inner `text` is that of the piece and hides the whole text of the props.
  return sentPieces(text, useContext(Sources)).map(({ start, text, reference }) =>
    reference ? (
      <mark key={start} title={text}>
        {/* Whoever copies the message gets this. */}
        <span aria-hidden>{text}</span>
        <ReferenceIcon name={reference.label} appearance={reference.appearance} />
        <b>{reference.label}</b>
      </mark>
    ) : (
      text
    ),
  )
}
