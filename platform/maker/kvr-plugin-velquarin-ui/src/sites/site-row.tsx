import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, IconButton, Menu, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import Ellipsis from 'lucide-react/icons/ellipsis'
import X from 'lucide-react/icons/x'
import { memo, useEffect, useRef, useState } from 'react'
import { ListRow } from '../pages/list-page.tsx'
import { RemovalDialog } from '../pages/removal-dialog.tsx'
import { CloudSetupDialog } from './cloud-setup-dialog.tsx'
import { PublicationWords, PublishDialog } from './publish-dialog.tsx'
import { SaveDialog, SaveWords } from './save-dialog.tsx'
import type { SiteSaves } from './site-saves.ts'
import type { LocalSite } from './sites-api.ts'
import type { Note, SitesWork } from './sites-work.ts'

interface SiteRowProps {
  t: Translate
  site: LocalSite
  note: Note | undefined
  work: SitesWork
  saves: SiteSaves
}

/** One site with its state, what goes on with it, and everything that can be done with it. */
export const SiteRow = memo(function SiteRow({ t, site, note, work, saves }: SiteRowProps) {
  const { id, name, root, runtime } = site
  const [menu, setMenu] = useState<HTMLElement>()
  const [isLeaving, setLeaving] = useState(false)
  const [isGoingUp, setGoingUp] = useState(false)
  const [isPublished, setPublished] = useState(false)
  const [isSaved, setSaved] = useState(false)
  const isBusy = note?.kind === 'busy'
  const isClosed = site.directoryExists === false || site.git?.access === 'other-owner'
  const isOurs = runtime.managed && (runtime.status === 'running' || runtime.status === 'starting')
  const actions: Record<string, () => void> = {
    restart: () => work.restart(site),
    check: () => work.checkEditor(site),
    setup: () => setGoingUp(true),
    publish: () => setPublished(true),
    save: () => setSaved(true),
    pull: () => work.pull(site, () => setSaved(true)),
    remove: () => setLeaving(true),
  }
  return (
    <ListRow
      title={name}
      detail={
        <>
          {root}
          <span className="velquarin-site-state" data-status={isClosed ? 'failed' : runtime.status}>
            {stateWords(t, site)}
          </span>
          <SaveWords t={t} root={root} saves={saves} />
          <PublicationWords t={t} root={root} />
        </>
      }
    >
      {!isClosed && (
        <Button aria-label={`${t('open')}: ${name}`} aria-disabled={isBusy} onClick={() => work.open(site)}>
          {t('open')}
        </Button>
      )}
      {(isOurs || !(isClosed || runtime.status === 'external-running')) && (
        <Button
          look="quiet"
          aria-label={`${t(isOurs ? 'stop' : 'start')}: ${name}`}
          aria-disabled={isBusy && !(isOurs && note.say === 'starting')}
          onClick={() => (isOurs ? work.stop(site) : work.start(site))}
        >
          {t(isOurs ? 'stop' : 'start')}
        </Button>
      )}
      <IconButton
        label={`${t('more')}: ${name}`}
        aria-haspopup="menu"
        onClick={({ currentTarget }) => setMenu(currentTarget)}
      >
        <Ellipsis size={17} aria-hidden />
      </IconButton>
      {menu && (
        <Menu
          label={name}
          anchor={menu}
          align="end"
          items={[
            { id: 'restart', label: t('restart'), disabled: isBusy || !isOurs },
            { id: 'check', label: t('check'), disabled: isBusy || isClosed },
            ...(site.git
              ? [
                  { id: 'save', label: t('save'), disabled: isBusy || isClosed },
                  { id: 'pull', label: t('pull'), disabled: isBusy || site.git.access !== 'current' },
                  { id: 'publish', label: t('publish'), disabled: isClosed },
                ]
              : [{ id: 'setup', label: t('setup'), disabled: isBusy || isClosed }]),
            { id: 'remove', label: t('remove'), danger: true, separatorBefore: true, disabled: isBusy },
          ]}
          onSelect={(action) => actions[action]!()}
          onClose={() => setMenu(undefined)}
        />
      )}
      {note && <NoteWords t={t} note={note} forget={() => work.forget(id)} />}
      {isSaved && <SaveDialog t={t} site={site} saves={saves} close={() => setSaved(false)} />}
      {isPublished && <PublishDialog t={t} site={site} close={() => setPublished(false)} />}
      {isGoingUp && <CloudSetupDialog t={t} site={site} close={() => setGoingUp(false)} />}
      <RemovalDialog
        t={t}
        isOpen={isLeaving}
        title={t('remove.title', { name })}
        hint={t('remove.hint')}
        action={t('remove')}
        remove={() => work.remove(site)}
        close={() => setLeaving(false)}
      />
    </ListRow>
  )
})

/** Of a site that is yet to come. */
export function NoteRow({ t, note, forget }: NoteWordsProps) {
  const row = useRef<HTMLLIElement>(null)
  // The user may be far down in a long list, and this comes first.
  useEffect(() => void row.current?.scrollIntoView({ block: 'center' }), [])
  return (
    <ListRow ref={row} title={note.title ?? t('add')}>
      <NoteWords t={t} note={note} forget={forget} />
    </ListRow>
  )
}

interface NoteWordsProps {
  t: Translate
  note: Note
  forget: () => void
}

function NoteWords({ t, note, forget }: NoteWordsProps) {
  const { kind, say, values, words, action } = note
  return (
    <div className="velquarin-site-note" role={kind === 'refused' ? 'alert' : 'status'}>
      {kind === 'busy' && <Spinner />}
      <small>
        {say && t(say, values)} {words}
      </small>
      {action && <Button onClick={action.run}>{t(action.label)}</Button>}
      {kind !== 'busy' && (
        <IconButton label={t('close')} onClick={forget}>
          <X size={15} aria-hidden />
        </IconButton>
      )}
    </div>
  )
}

function stateWords(t: Translate, { runtime, directoryExists, git }: LocalSite): string {
  if (directoryExists === false) return t('gone')
  if (git?.access === 'other-owner') return t('other-owner')
  const { status, message } = runtime
  return [t(`state.${status}`), status === 'failed' && message].filter(Boolean).join('\n')
}
