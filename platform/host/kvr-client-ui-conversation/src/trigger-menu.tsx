/*
 * Finds the word under the caret that begins with a trigger and runs the menu of offers for it.
 * The caller passes the result of `triggerAt` into the hook as `at`. Each change of the word asks
 * the sources with that trigger, and their answers become one list that keys and pointer share
 * through `active`. Picking ends in the source's own `onPick` or in `replace`. The caller has to
 * hand key presses to `press` first and go on only when it answers false.
 */
import type { SessionBinding } from '@kestrove-ai/kvr-api-remotes/client'
import type {
  InputCandidate,
  InputRequest,
  InputSource,
  InputSpan,
} from '@kestrove-ai/kvr-client-ui-input-trigger/client'
import { type KeyboardEvent, useEffect, useId, useState } from 'react'

/** The word before the caret, when it begins with a trigger. */
interface Trigger extends Omit<InputRequest, 'signal'> {
  trigger: string
  start: number
  end: number
}

export function triggerAt(text: string, caret: number, triggers: readonly string[]): Trigger | undefined {
  for (const trigger of triggers) {
    const start = text.lastIndexOf(trigger, caret - 1)
    // At the very start of the text `charAt(-1)` is an empty string, which passes as well.
    if (start < 0 || /\S/.test(text.charAt(start - 1))) continue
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

/** What the sources offer for the word under the caret. The focus stays in the text. */
export function useTriggerMenu(
  session: SessionBinding,
  sources: readonly InputSource[],
  at: Trigger | undefined,
  replace: (span: Omit<InputSpan, 'draftRev'>, text: string) => void,
  draftRev: number,
) {
  const id = useId()
  const [entries, setEntries] = useState<readonly Entry[]>([])
  const [active, setActive] = useState(0)
  const { trigger, query, quoted, start } = at ?? {}

  // Another trigger or another place is another word, so its predecessor's offers must not be
  // picked for it.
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
    // A source that fails costs only its own offers, but the list waits for the slowest source.
    void Promise.allSettled(offers).then((results) => {
      // A source may answer in spite of the signal; its late offers must not replace those for a
      // newer query.
      if (asked.signal.aborted) return
      setEntries(results.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])))
      setActive(0)
    })
    // A new `sources` array also counts as a change and asks again, so the caller should keep the
    // same one between renders.
    return () => asked.abort()
  }, [session, sources, trigger, query, quoted, start])

  const pick = ({ source, candidate }: Entry) => {
    if (!at) return
    const span = { start: at.start, end: at.end }
    setEntries([])
    const answer = source.onPick?.({ session, candidate, span: { ...span, draftRev } })
    // The trigger is written again because the span covers it too; the space ends the word.
    if (answer !== 'handled') replace(span, `${at.trigger}${candidate.name} `)
  }
  return {
    /** Whether the menu took the key. */
    press(event: KeyboardEvent): boolean {
      if (!entries.length || event.nativeEvent.isComposing || event.shiftKey) return false
      // Both directions wrap: with three entries, up from 0 gives (0 + 3 - 1) % 3 = 2.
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
            {entry.candidate.section && entry.candidate.section !== entries[index - 1]?.candidate.section && (
              <small>{entry.candidate.section}</small>
            )}
            {/* biome-ignore lint/a11y/useFocusableInteractive: the text keeps the focus and names the active option. */}
            <div
              id={`${id}${index}`}
              role="option"
              aria-selected={index === active}
              onPointerEnter={() => setActive(index)}
              onPointerDown={(event) => {
                event.preventDefault()
                pick(entry)
              }}
            >
              {entry.candidate.name}
            </div>
          </div>
        ))}
      </div>
    ),
  }
}
