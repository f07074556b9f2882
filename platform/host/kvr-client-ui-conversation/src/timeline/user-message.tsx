import type { InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { ContentPart } from '@kestrove-ai/kvr-session'
import { createContext, type ReactNode, useContext, useState } from 'react'
import { sentPieces } from '../composer/draft-text.ts'
import { ReferenceIcon } from '../composer/reference-icon.tsx'
import { useTexts } from '../use-texts.ts'
import { Images } from './images.tsx'
import { heightOf } from './text-height.ts'

/** Who knows the references in what was written. */
export const Sources = createContext<readonly InputSource[]>([])

/** What the user wrote, as it was written. */
export function UserMessageView({ content, children }: { content: readonly ContentPart[]; children?: ReactNode }) {
  const t = useTexts()
  const texts = content.flatMap((part) => (part.type === 'text' ? part.text : []))
  return (
    <article className="kvr-question" aria-label={t('question')} data-queued={children ? true : undefined}>
      <Images content={content} />
      {(texts.length > 0 || children) && (
        <div className="kvr-question-text">
          <Foldable height={texts.reduce((sum, text) => sum + heightOf(text), 0)}>
            {texts.map((text, index) => (
              <p key={index}>
                <Words text={text} />
              </p>
            ))}
          </Foldable>
          {children}
        </div>
      )}
    </article>
  )
}

/** Higher than this a message hides the answer to it. */
const MOST_HEIGHT = 400

/** Shows the beginning of what is long, until the reader wants it all. */
function Foldable({ height, children }: { height: number; children: ReactNode }) {
  const t = useTexts()
  const [open, setOpen] = useState(false)
  if (height <= MOST_HEIGHT) return children
  return (
    <>
      {/* Only a search scrolls what is folded. */}
      <div className="kvr-question-beginning" data-open={open || undefined} onScroll={() => setOpen(true)}>
        {children}
      </div>
      <Button look="quiet" aria-expanded={open} onClick={() => setOpen(!open)}>
        {t(open ? 'question.less' : 'question.more')}
      </Button>
    </>
  )
}

function Words({ text }: { text: string }) {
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
