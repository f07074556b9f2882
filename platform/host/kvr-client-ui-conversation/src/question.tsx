import type { ContentPart } from '@kestrove-ai/kvr-session'
import Image from 'lucide-react/icons/image'
import type { ReactNode } from 'react'
import { useTexts } from './texts.tsx'

/** What the user wrote, as it was written. */
export function Question({ content, children }: { content: readonly ContentPart[]; children?: ReactNode }) {
  const t = useTexts()
  return (
    <div className="kvr-question" data-queued={children ? true : undefined}>
      {content.map((part, index) =>
        part.type === 'text' ? (
          <p key={index}>{part.text}</p>
        ) : (
          <small key={index}>
            <Image size={14} aria-hidden /> {t('image')}
          </small>
        ),
      )}
      {children}
    </div>
  )
}
