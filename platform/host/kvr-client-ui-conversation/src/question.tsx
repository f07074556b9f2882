import type { ContentPart } from '@kestrove-ai/kvr-session'
import type { ReactNode } from 'react'

/** What the user wrote, as it was written. */
export function Question({ content, children }: { content: readonly ContentPart[]; children?: ReactNode }) {
  return (
    <div className="kvr-question" data-queued={children ? true : undefined}>
      {content.map((part, index) => part.type === 'text' && <p key={index}>{part.text}</p>)}
      {children}
    </div>
  )
}
