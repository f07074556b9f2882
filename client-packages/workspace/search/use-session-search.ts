/*
 * Keeps the typed text and asks the host about it once typing has paused for 250 ms. A new query
 * cancels the timer and aborts the search before it, so a late answer never replaces a newer
 * state.
 */
import { useCallback, useEffect, useState } from 'react'
import type { ContentResult } from '../model/session-model.ts'

const SEARCH_DEBOUNCE_MS = 250
const SEARCH_QUERY_MAX_CODE_UNITS = 500

export interface RemoteSearch extends ContentResult {
  query: string
  status: 'idle' | 'loading' | 'ready' | 'error'
}

export const NOTHING_FOUND: ContentResult = { items: [], hasMore: false }

type Search = (query: string, signal: AbortSignal) => Promise<ContentResult>

/** The text that is searched for, and what the host has found in the conversations. */
export function useSessionSearch(searchSessions: Search) {
  const [text, setText] = useState('')
  const [remote, setRemote] = useState<RemoteSearch>({ query: '', status: 'idle', ...NOTHING_FOUND })
  const query = text.trim()
  // searchSessions must stay the same function between renders; a new one starts the search over.
  // Blanks at the ends do not, as the query is trimmed.
  useEffect(() => {
    const state = (status: RemoteSearch['status'], found = NOTHING_FOUND) => setRemote({ query, status, ...found })
    if (!query) {
      state('idle')
      return
    }
    const ended = new AbortController()
    const { signal } = ended
    state('loading')
    const timer = setTimeout(async () => {
      // A failure becomes undefined, which turns into the status error with no items.
      const found = await searchSessions(query, signal).catch(() => undefined)
      if (!signal.aborted) state(found ? 'ready' : 'error', found)
    }, SEARCH_DEBOUNCE_MS)
    return () => {
      clearTimeout(timer)
      ended.abort()
    }
  }, [query, searchSessions])
  return { text, query, remote, type: useCallback((input: string) => setText(sanitizeSearchQuery(input)), []) }
}

/** No character is cut in two. */
export function sanitizeSearchQuery(input: string): string {
  const text = input.replaceAll('\0', '')
  const end = text.charCodeAt(SEARCH_QUERY_MAX_CODE_UNITS - 1)
  const next = text.charCodeAt(SEARCH_QUERY_MAX_CODE_UNITS)
  // A pair at units 499 and 500 would be split, so the cut moves to 499. Past the end charCodeAt
  // gives NaN, and short text stays whole.
  const isPair = end >= 0xd800 && end <= 0xdbff && next >= 0xdc00 && next <= 0xdfff
  return text.slice(0, SEARCH_QUERY_MAX_CODE_UNITS - Number(isPair))
}
