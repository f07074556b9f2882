/*
 * Draws a message as its images followed by one paragraph per text part; children go below the
 * text, and their presence marks the message as queued.
 */
import type { ContentPart } from '@kestrove-ai/kvr-session'
import type { ReactNode } from 'react'
import { Images } from './images.tsx'

/** What the user wrote, as it was written. */
export function Question({ content, children }: { content: readonly ContentPart[]; children?: ReactNode }) {
  // Parts of other kinds vanish through the empty array.
  const texts = content.flatMap((part) => (part.type === 'text' ? part.text : []))
  return (
    <div className="kvr-question" data-queued={children ? true : undefined}>
      <Images content={content} />
      {(texts.length > 0 || children) && (
        <div className="kvr-question-text">
          {texts.map((text, index) => (
            <p key={index}>{text}</p>
          ))}
          {children}
        </div>
      )}
    </div>
  )
}
