import type {} from '@kestrove-ai/kvr-api-remotes/client'
import type { HooksOf, SlotProps } from '@kestrove-ai/kvr-client'
import type { ExternalStore } from '@kestrove-ai/kvr-client-store'
import type {} from '@kestrove-ai/kvr-client-ui-layout/client'
import { IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import RotateCw from 'lucide-react/icons/rotate-cw'
import X from 'lucide-react/icons/x'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { RunningSite } from './client.ts'
import type { Texts } from './texts.ts'
import { useEnd } from './use-end.ts'

type Props = SlotProps<Texts> &
  HooksOf<{ site: ExternalStore<RunningSite | null> }> & {
    close: () => void
    /** The conversation, once it is claimed. */
    conversation: ReactNode
    setConversationClaimed: (claimed: boolean) => void
  }

/** Browsers show no more of one either. A field of many megabytes would stop the window. */
const LONGEST_ADDRESS = 32 * 1024

/** A running site, with the conversation beside it. One about something else has the window to itself. */
export function EditorPanel(props: Props) {
  const { t, useSite, usePanelInfo, useSessions, close, conversation, setConversationClaimed } = props
  const site = useSite()
  const isInFront = usePanelInfo(({ activePanelId }) => activePanelId === null)
  const session = useSessions(({ ids, byId }) => byId[ids.find((id) => byId[id]!.retainedBy.mainView) ?? ''])
  // Windows may know the same folder in other letters.
  const isAbout = !session?.cwd || session.cwd.toLowerCase() === site?.root.toLowerCase()
  const isShown = site !== null && isInFront && isAbout
  useEffect(() => {
    setConversationClaimed(isShown)
    return () => setConversationClaimed(false)
  }, [isShown, setConversationClaimed])
  if (!isShown) return null
  return (
    <div className="kvr-site-editor">
      <SitePage key={`${site.root} ${site.url}`} t={t} site={site} isChanging={session?.running} close={close} />
      <div className="kvr-site-editor-conversation">{conversation}</div>
    </div>
  )
}

interface SitePageProps extends Pick<Props, 't' | 'close'> {
  site: RunningSite
  /** Its conversation is at work. */
  isChanging?: boolean
}

function SitePage({ t, site, isChanging = false, close }: SitePageProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const { origin } = new URL(site.url)
  const [visit, setVisit] = useState({ url: site.url, count: 0 })
  const [shown, setShown] = useState(site.url)
  // Not whenever the page has loaded: one that does so by itself again and again would keep the machine busy.
  const occasion = `${visit.count} ${isChanging}`
  const hasEnded = useEnd(site.url, occasion)
  const go = (url: string) => {
    setShown(url)
    setVisit({ url, count: visit.count + 1 })
  }

  // The page belongs to another origin, so only it can tell where its links have led.
  useEffect(() => {
    const hear = ({ source, origin: from, data }: MessageEvent) => {
      if (source !== frame.current?.contentWindow || from !== origin || data?.type !== 'kvr-visual-editor') return
      const address = URL.parse(data.url)
      if (address?.origin === origin && address.href.length <= LONGEST_ADDRESS) setShown(address.href)
    }
    window.addEventListener('message', hear)
    return () => window.removeEventListener('message', hear)
  }, [origin])

  return (
    <section className="kvr-site-editor-page" aria-label={site.name}>
      <div className="kvr-site-editor-bar">
        <IconButton label={t('reload')} onClick={() => go(shown)}>
          <RotateCw size={15} aria-hidden />
        </IconButton>
        <form
          key={shown}
          onSubmit={(event) => {
            event.preventDefault()
            const address = URL.parse(String(new FormData(event.currentTarget).get('address')), shown)
            if (address?.origin === origin) go(address.href)
            else event.currentTarget.reset()
          }}
        >
          <input name="address" aria-label={t('address')} defaultValue={shown} spellCheck={false} />
        </form>
        <IconButton label={t('close')} onClick={close}>
          <X size={16} aria-hidden />
        </IconButton>
      </div>
      <iframe
        key={visit.count}
        ref={frame}
        className="kvrVisualEditorFrame"
        name="kvr-visual-editor"
        title={t('page', { name: site.name })}
        src={visit.url}
        // Whenever it loads anew it would take the keyboard from who writes to the agent.
        allow="focus-without-user-activation 'none'"
      />
      {hasEnded && <p role="alert">{t('ended')}</p>}
      {site.Bar && <site.Bar occasion={occasion} />}
    </section>
  )
}
