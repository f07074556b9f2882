import { Button, IconButton, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import X from 'lucide-react/icons/x'
import type { ReactNode, Ref } from 'react'
import { useEffect, useLayoutEffect, useRef } from 'react'
import { languageOf } from './language.ts'
import type { PanelProps } from './page.ts'
import type { Listing } from './use-listing.ts'

interface ListPageProps<Item> extends Pick<PanelProps<unknown>, 't' | 'close'> {
  listing: Listing<Item>
  /** What can be done with the page as a whole. */
  actions?: ReactNode
  /** By which the user chooses what the list holds. */
  filters?: ReactNode
  /** What stands in place of a list without items. */
  empty?: string
  /** Draws one item, usually as a `ListRow`. */
  children: (item: Item) => ReactNode
}

/** A page with one list, or with the reason why there is none. */
export function ListPage<Item>(props: ListPageProps<Item>) {
  const { t, close, listing, actions, filters, empty = t('empty'), children } = props
  const page = useRef<HTMLElement>(null)
  const focus = () => page.current?.focus({ preventScroll: true })
  useEffect(focus, [])
  // What had the focus may have gone with the last change: a row, or the reason why there was no list. Later than this
  // the focus can be on its way from one button to the next, and then nothing has it either.
  useLayoutEffect(() => void (document.activeElement === document.body && focus()))
  return (
    <section
      ref={page}
      className="velquarin-page"
      aria-label={t('title')}
      tabIndex={-1}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented || event.nativeEvent.isComposing) return
        // Dialogs of the page stand elsewhere in the document, and the key closes only them.
        if (!event.currentTarget.contains(event.target as Node)) return
        event.preventDefault()
        close()
      }}
    >
      <header>
        <h1>{t('title')}</h1>
        {actions}
        <IconButton label={t('close')} keys="Esc" onClick={close}>
          <X size={17} aria-hidden />
        </IconButton>
      </header>
      {filters}
      {listing.state === 'ready' && listing.items.length ? (
        // Whoever clicks into the list scrolls it by keyboard.
        <ul tabIndex={-1}>{listing.items.map(children)}</ul>
      ) : (
        <NoList t={t} listing={listing} empty={empty} />
      )}
    </section>
  )
}

interface ListRowProps {
  ref?: Ref<HTMLLIElement>
  title: string
  detail?: ReactNode
  children?: ReactNode
}

/** One item of the list: what it is, what is to be known of it, and what can be done with it. */
export function ListRow({ ref, title, detail, children }: ListRowProps) {
  return (
    <li ref={ref} className="velquarin-row">
      <div>
        <strong lang={languageOf(title)}>{title}</strong>
        {detail && <small lang={typeof detail === 'string' ? languageOf(detail) : undefined}>{detail}</small>}
      </div>
      {children}
    </li>
  )
}

interface NoListProps extends Pick<PanelProps<unknown>, 't'> {
  listing: Listing<unknown>
  empty: string
}

/** What stands in place of a list. */
export function NoList({ t, listing, empty }: NoListProps) {
  const { state, reload } = listing
  if (state === 'loading')
    return (
      <p role="status">
        <Spinner /> {t('loading')}
      </p>
    )
  if (state === 'ready') return <p>{empty}</p>
  return (
    <div role="alert">
      <p>{t(state === 'signed-out' ? 'signIn' : 'failed')}</p>
      {state === 'failed' && listing.reason && <small>{t(listing.reason)}</small>}
      <Button onClick={reload}>{t('retry')}</Button>
    </div>
  )
}
