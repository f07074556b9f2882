/*
 * Copies a text on a click and shows a check mark for 1.6 seconds, provided that writeClipboard
 * reports success.
 */
import { IconButton, writeClipboard } from '@kestrove-ai/kvr-client-ui-primitives'
import Check from 'lucide-react/icons/check'
import Copy from 'lucide-react/icons/copy'
import { useEffect, useState } from 'react'
import { useTexts } from '../use-texts.ts'

/** `markup` is for programs that know more than text. */
export function CopyButton({ text, markup }: { text: string; markup?: (button: Element) => string }) {
  const t = useTexts()
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    // Another click while the mark shows changes no state, so the time still counts from the
    // first. Leaving the page stops the timer.
    const timer = setTimeout(() => setCopied(false), 1600)
    return () => clearTimeout(timer)
  }, [copied])
  return (
    <IconButton
      label={t(copied ? 'copied' : 'copy')}
      onClick={({ currentTarget }) =>
        void writeClipboard(text, markup?.(currentTarget)).then((done) => done && setCopied(true))
      }
    >
      {copied ? <Check size={15} aria-hidden /> : <Copy size={15} aria-hidden />}
    </IconButton>
  )
}
