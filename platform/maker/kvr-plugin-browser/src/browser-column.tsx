import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type { Layout } from '@kestrove-ai/kvr-client-ui-layout/client'
import { Button, IconButton, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import ArrowLeft from 'lucide-react/icons/arrow-left'
import ArrowRight from 'lucide-react/icons/arrow-right'
import ExternalLink from 'lucide-react/icons/external-link'
import RotateCw from 'lucide-react/icons/rotate-cw'
import X from 'lucide-react/icons/x'
import { type RefObject, useEffect, useRef, useState } from 'react'
import type { AgentPage, AgentPages } from './agent-pages.ts'

type ColumnProps = SlotProps &
  HooksOf<{ openPages: ExternalStore<readonly AgentPage[]> }> & {
    pages: AgentPages
    layout: Layout
    width: number
    canShow: boolean
  }

/** The pages of the conversation that is shown, beside it. */
export function BrowserColumn(props: ColumnProps) {
  const { t, useSessions, useOpenPages, usePanelInfo, layout, width, canShow } = props
  const conversation = useSessions(({ ids, byId }) => ids.find((id) => byId[id]?.retainedBy.mainView))
  const inFront = usePanelInfo(({ activePanelId }) => activePanelId === null)
  const open = useOpenPages().filter(({ ownerSessionId }) => inFront && ownerSessionId === conversation)
  const [chosen, setChosen] = useState<string>()
  const page = open.find(({ sessionId }) => sessionId === chosen) ?? open.at(-1)
  const isOpen = page !== undefined
  useEffect(() => {
    if (!isOpen) return undefined
    layout.openRightbar(true, false)
    return () => layout.closeRightbar()
  }, [isOpen, layout])
  if (!page || !canShow) return null
  return (
    <section className="kvr-browser" style={{ width }} aria-label={t('label')}>
      {open.length > 1 && (
        <nav className="kvr-browser-pages" aria-label={t('pages')}>
          {open.map(({ sessionId, title, url }) => (
            <button
              key={sessionId}
              type="button"
              aria-current={sessionId === page.sessionId}
              onClick={() => setChosen(sessionId)}
            >
              {title || url}
            </button>
          ))}
        </nav>
      )}
      <OpenPage key={page.sessionId} {...props} page={page} />
    </section>
  )
}

function OpenPage({ t, pages, page }: ColumnProps & { page: AgentPage }) {
  const { sessionId: id, ownerSessionId: owner, url, loading, history = [], historyIndex = 0 } = page
  const region = useRef<HTMLDivElement>(null)
  useShownIn(region, pages, page)
  // What can't be done shows on the page itself, or in its address that stays.
  const act = (done: Promise<unknown>) => void done.catch(() => undefined)
  return (
    <>
      <div className="kvr-browser-bar">
        <IconButton label={t('back')} disabled={historyIndex < 1} onClick={() => act(pages.back(id, owner))}>
          <ArrowLeft size={16} aria-hidden />
        </IconButton>
        <IconButton
          label={t('forward')}
          disabled={historyIndex >= history.length - 1}
          onClick={() => act(pages.forward(id, owner))}
        >
          <ArrowRight size={16} aria-hidden />
        </IconButton>
        <IconButton label={t('reload')} onClick={() => act(pages.reload(id, owner))}>
          {loading ? <Spinner size={14} /> : <RotateCw size={15} aria-hidden />}
        </IconButton>
        <form
          key={url}
          onSubmit={(event) => {
            event.preventDefault()
            const address = String(new FormData(event.currentTarget).get('address'))
            act(pages.navigate(id, /^[a-z]+:\/\//i.test(address) ? address : `https://${address}`, owner))
          }}
        >
          <input name="address" aria-label={t('address')} defaultValue={url} spellCheck={false} />
        </form>
        <IconButton label={t('external')} onClick={() => act(pages.external(id, owner))}>
          <ExternalLink size={15} aria-hidden />
        </IconButton>
        <IconButton label={t('close')} onClick={() => act(pages.close(id, owner))}>
          <X size={16} aria-hidden />
        </IconButton>
      </div>
      <div className="kvr-browser-control">
        <span role="status">{t(`owner.${page.owner}`)}</span>
        <Button onClick={() => act(pages.owner(id, page.owner === 'agent' ? 'human' : 'agent', owner))}>
          {t(page.owner === 'agent' ? 'takeOver' : 'handBack')}
        </Button>
      </div>
      <div ref={region} className="kvr-browser-page" />
    </>
  )
}

/** The desktop lays the page over the region, and over everything else that is there: a dialog has to be seen. */
function useShownIn(region: RefObject<HTMLElement | null>, pages: AgentPages, page: AgentPage): void {
  const { sessionId: id, ownerSessionId: owner } = page
  useEffect(() => {
    const element = region.current!
    const ignore = () => undefined
    const place = () => {
      const { x, y, width, height } = element.getBoundingClientRect()
      pages.bounds(id, owner, { x, y, width, height }).catch(ignore)
    }
    const show = () => void pages.visible(id, owner, !element.closest('[inert]')).catch(ignore)
    const sizes = new ResizeObserver(place)
    const dialogs = new MutationObserver(show)
    sizes.observe(element)
    dialogs.observe(document.documentElement, { subtree: true, attributeFilter: ['inert'] })
    // Columns glide to their places.
    document.addEventListener('transitionend', place)
    place()
    show()
    return () => {
      sizes.disconnect()
      dialogs.disconnect()
      document.removeEventListener('transitionend', place)
      pages.visible(id, owner, false).catch(ignore)
    }
  }, [region, pages, id, owner])
}
