import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { MarketCategory, MarketQuery, PageBots } from '@velquarin/vlq-qz-bot/client'
import { useEffect, useState } from 'react'
import type { Translate } from './texts.ts'

interface MarketFiltersProps {
  t: Translate
  query: MarketQuery
  change: (query: MarketQuery) => void
  categories: PageBots['categories']
}

export function MarketFilters({ t, query, change, categories }: MarketFiltersProps) {
  const [known, setKnown] = useState<MarketCategory[]>([])
  const [keyword, setKeyword] = useState(query.keyword ?? '')
  // The list itself says what is wrong with the market.
  useEffect(() => void categories().then(setKnown, () => undefined), [categories])
  return (
    <form
      className="velquarin-bot-filters"
      onSubmit={(event) => {
        event.preventDefault()
        change({ ...query, keyword })
      }}
    >
      <input
        type="search"
        aria-label={t('search')}
        placeholder={t('search')}
        value={keyword}
        onChange={({ target }) => setKeyword(target.value)}
      />
      <select
        aria-label={t('category')}
        value={query.categoryCode ?? ''}
        onChange={({ target }) => change({ keyword, categoryCode: target.value })}
      >
        <option value="">{t('category.all')}</option>
        {known.map(({ code, name }) => (
          <option key={code} value={code}>
            {name}
          </option>
        ))}
      </select>
      <Button type="submit">{t('search')}</Button>
    </form>
  )
}
