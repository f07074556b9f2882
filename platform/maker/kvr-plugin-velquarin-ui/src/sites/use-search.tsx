import { type ReactNode, useDeferredValue, useState } from 'react'
import type { Translate } from './texts.ts'

/** With fewer, nobody has to search. */
const MANY = 8

/** The sites whose words the user has typed, and the field for that where there are many. */
export function useSearch<Site>(
  t: Translate,
  sites: readonly Site[],
  wordsOf: (site: Site) => string,
): { found: readonly Site[]; field: ReactNode } {
  const [query, setQuery] = useState('')
  const wanted = useDeferredValue(query.trim().toLowerCase())
  if (sites.length <= MANY) return { found: sites, field: undefined }
  return {
    found: sites.filter((site) => wordsOf(site).toLowerCase().includes(wanted)),
    field: (
      <input
        type="search"
        className="velquarin-site-search"
        aria-label={t('search')}
        placeholder={t('search')}
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        data-modal-autofocus
      />
    ),
  }
}
