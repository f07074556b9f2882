import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type { InputCandidate, InputRequest, InputSource } from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { type KeyboardEvent, useEffect, useId, useState } from 'react'
import type { ComposerInput } from './composer-input.ts'
import { ReferenceIcon } from './reference-icon.tsx'

/** The word before the caret, when it begins with a trigger. */
interface Trigger extends Omit<InputRequest, 'signal'> {
  trigger: string
  start: number
  end: number
}

/** What "@" may follow: a blank, a mark that no mail address has there, or Chinese and Japanese, which have no blanks. */
const BEFORE_MENTION = /[\s,;:!?([{<"\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\u2018-\u201d\u2026\u3000-\u303f\uff00-\uffef]$/u

export function triggerAt(text: string, caret: number, triggers: readonly string[]): Trigger | undefined {
  for (const trigger of triggers) {
    // Before the first letter, it would look at that letter all the same.
    const start = caret > 0 ? text.lastIndexOf(trigger, caret - 1) : -1
    if (start < 0) continue
    const before = text.slice(Math.max(0, start - 2), start)
    if (before && !(trigger === '@' ? BEFORE_MENTION : /\s$/).test(before)) continue
    const typed = text.slice(start + trigger.length, caret)
    const quoted = typed.startsWith('"')
    if (!(quoted ? /^"[^"\n]*$/ : /^\S*$/).test(typed)) continue
    return { trigger, start, end: caret, quoted, query: quoted ? typed.slice(1) : typed }
  }
  return undefined
}

interface Entry {
  source: InputSource
  candidate: InputCandidate
}

interface Writing {
  session: SessionBinding
  sources: readonly InputSource[]
  at: Trigger | undefined
  input: ComposerInput
}

/** What the sources offer for the word under the caret. The focus stays in the text. */
export function useTriggerMenu({ session, sources, at, input }: Writing) {
  const id = useId()
  const [entries, setEntries] = useState<readonly Entry[]>([])
  const [active, setActive] = useState(0)
  const { trigger, query, quoted, start } = at ?? {}

  useEffect(() => setEntries([]), [trigger, start])
  // Within a word the last offers stay until the next ones are there: Enter must not send half a word.
  useEffect(() => {
    if (trigger === undefined || query === undefined) return
    const asked = new AbortController()
    const request = { query, quoted: Boolean(quoted), signal: asked.signal }
    const offers = sources
      .filter((source) => source.trigger === trigger)
      .map(async (source) =>
        (await source.candidates(session, request)).map((candidate): Entry => ({ source, candidate })),
      )
    void Promise.allSettled(offers).then((results) => {
      if (asked.signal.aborted) return
      setEntries(results.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])))
      setActive(0)
    })
    return () => asked.abort()
  }, [session, sources, trigger, query, quoted, start])

  const pick = ({ source, candidate }: Entry) => {
    if (!at) return
    const span = input.spanOf(at.start, at.end)
    setEntries([])
    if (source.onPick?.({ session, candidate, span }) === 'handled') return
    const { name: label, value: ref, icon: appearance } = candidate
    const clipboardText = source.codec?.clipboardText(ref)
    if (clipboardText) input.insertReference({ source: source.name, ref, label, appearance, clipboardText }, span)
    else input.replace(at.start, at.end, `${at.trigger}${label} `)
  }
  return {
    /** Whether the menu took the key. */
    press(event: KeyboardEvent): boolean {
      if (!entries.length || event.nativeEvent.isComposing || event.shiftKey) return false
      if (event.key === 'ArrowDown') setActive((active + 1) % entries.length)
      else if (event.key === 'ArrowUp') setActive((active + entries.length - 1) % entries.length)
      else if (event.key === 'Enter' || event.key === 'Tab') pick(entries[active]!)
      else if (event.key === 'Escape') setEntries([])
      else return false
      event.preventDefault()
      return true
    },
    fieldProps: entries.length
      ? { 'aria-controls': id, 'aria-activedescendant': `${id}${active}`, 'aria-autocomplete': 'list' as const }
      : {},
    menu: entries.length > 0 && (
      <div id={id} className="kvr-trigger-menu" role="listbox">
        {entries.map((entry, index) => (
          <div key={`${entry.source.name} ${entry.candidate.value}`}>
            {isNewSection(entry, entries[index - 1]) && <small>{entry.candidate.section}</small>}
            {/* biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus and names the active option. */}
            <div
              id={`${id}${index}`}
              role="option"
              aria-selected={index === active}
              onPointerMove={() => setActive(index)}
              onPointerDown={(event) => {
                event.preventDefault()
                pick(entry)
              }}
            >
              {entry.candidate.icon && <ReferenceIcon name={entry.candidate.name} appearance={entry.candidate.icon} />}
              <span>{entry.candidate.name}</span>
            </div>
          </div>
        ))}
      </div>
    ),
  }
}

function isNewSection({ source, candidate }: Entry, before: Entry | undefined): boolean {
  return Boolean(
    candidate.section && source.showGroupTitle !== false && candidate.section !== before?.candidate.section,
  )
}
