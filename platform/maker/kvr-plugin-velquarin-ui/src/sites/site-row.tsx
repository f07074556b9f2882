import { Button, IconButton, Menu, named, Spinner } from '@kestrove-ai/kvr-client-ui-primitives'
import Ellipsis from 'lucide-react/icons/ellipsis'
import X from 'lucide-react/icons/x'
import { memo, useEffect, useRef, useState } from 'react'
import { ConfirmDialog } from '../pages/confirm-dialog.tsx'
import { ListRow } from '../pages/list-page.tsx'
import { OnlineLine, PublishButton, publishItems, useOnline } from './online-line.tsx'
import type { LocalSite } from './sites-api.ts'
import { EDITOR_LINES, type Note, type SitesWork } from './sites-work.ts'
import type { Translate } from './texts.ts'
import type { Aim } from './way.ts'
import type { WayOnline } from './way-online.ts'

interface SiteRowProps {
  t: Translate
  site: LocalSite
  note: Note | undefined
  work: SitesWork
  online: WayOnline
}

/** One site with its state, what goes on with it, and everything that can be done with it. */
export const SiteRow = memo(function SiteRow({ t, site, note, work, online }: SiteRowProps) {
  const { id, name, root, runtime } = site
  const [menu, setMenu] = useState<HTMLElement>()
  const [isLeaving, setLeaving] = useState(false)
  const isBusy = note?.kind === 'busy'
  const isLost = site.directoryExists === false
  const isClosed = isLost || site.git?.access === 'other-owner'
  const isPulling = isBusy && note.say === 'pulling'
  const state = useOnline({ t, site, online }, isClosed ? undefined : `${isPulling}`)
  const isOurs = runtime.managed && (runtime.status === 'running' || runtime.status === 'starting')
  const isForeign = runtime.status === 'external-running'
  const trouble = troubleOf(t, site)
  const actions: Record<string, () => void> = {
    start: () => work.start(site),
    stop: () => work.stop(site),
    restart: () => work.restart(site),
    check: () => work.checkEditor(site),
    pull: () => work.pull(site),
    remove: () => setLeaving(true),
  }
  return (
    <ListRow
      title={name}
      detail={
        <>
          {!isClosed && <OnlineLine {...state} />}
          {trouble && !trouble.log && <span className="velquarin-site-trouble">{trouble.words}</span>}
          {trouble?.log && (
            <details className="velquarin-site-trouble">
              <summary>{trouble.words}</summary>
              {trouble.log}
            </details>
          )}
          {root}
        </>
      }
    >
      {!isClosed && (
        <>
          <Button aria-label={named(t('open'), name)} aria-disabled={isBusy} onClick={() => work.open(site)}>
            {t('open')}
          </Button>
          <PublishButton {...state} />
        </>
      )}
      {isLost && (
        <Button aria-label={named(t('form.choose'), name)} aria-disabled={isBusy} onClick={() => work.add(site)}>
          {t('form.choose')}
        </Button>
      )}
      {trouble?.log && (
        <Button
          aria-label={named(t('way.help'), name)}
          aria-disabled={isBusy}
          onClick={() => work.help(id, root, { operation: 'start', message: trouble.words, log: trouble.log })}
        >
          {t('way.help')}
        </Button>
      )}
      <IconButton
        label={named(t('more'), name)}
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
            ...(isClosed ? [] : publishItems(state)),
            ...(isLost ? [] : [{ id: 'pull', label: t('pull'), disabled: isBusy || site.git?.access !== 'current' }]),
            isOurs
              ? { id: 'stop', label: t('stop'), disabled: isBusy && note.say !== 'starting', separatorBefore: true }
              : { id: 'start', label: t('start'), disabled: isBusy || isClosed || isForeign, separatorBefore: true },
            { id: 'restart', label: t('restart'), disabled: isBusy || !isOurs },
            { id: 'check', label: t('check'), disabled: isBusy || isClosed },
            { id: 'remove', label: t('remove'), danger: true, separatorBefore: true, disabled: isBusy },
          ]}
          onSelect={(action) => (actions[action] ? actions[action]() : online.go(site, action as Aim))}
          onClose={() => setMenu(undefined)}
        />
      )}
      {site.recovery && !isBusy ? (
        <NoteWords t={t} note={recoveryNote(site.recovery, () => work.recover(site))} />
      ) : (
        note && <NoteWords t={t} note={note} forget={() => work.forget(id)} />
      )}
      {isLeaving && (
        <ConfirmDialog
          t={t}
          title={t('remove.title', { name })}
          hint={t('remove.hint')}
          action={t('remove')}
          confirm={() => {
            setLeaving(false)
            work.remove(site)
          }}
          close={() => setLeaving(false)}
        />
      )}
    </ListRow>
  )
})

/** It says what any refusal would, with the way out. */
function recoveryNote(recovery: 'restore' | 'clear', run: () => void): Note {
  const label = recovery === 'restore' ? 'recover.back' : 'recover.go'
  return { kind: 'refused', say: `recover.${recovery}`, action: { label, run } }
}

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
  /** Without it, the note stays as long as its reason. */
  forget?: () => void
}

function NoteWords({ t, note, forget }: NoteWordsProps) {
  const { kind, say, values, sayMore, words, action, help } = note
  return (
    <div className="velquarin-site-note" role={kind === 'refused' ? 'alert' : 'status'}>
      {kind === 'busy' && <Spinner />}
      <small>
        {say && t(say, values)} {sayMore && t(sayMore)} {words && t(words)}
      </small>
      {action && <Button onClick={action.run}>{t(action.label)}</Button>}
      {help && <Button onClick={help}>{t('way.help')}</Button>}
      {kind !== 'busy' && forget && (
        <IconButton label={t('close')} onClick={forget}>
          <X size={15} aria-hidden />
        </IconButton>
      )}
    </div>
  )
}

const FOLDER_GONE = 'local site folder has gone'
const NO_EDITOR = 'local site page responded, but the editor plugin is inactive'

interface Trouble {
  words: string
  /** What an agent can find the cause in. */
  log?: string
}

/** That its preview runs is no news, nor that it doesn't: opening the site starts it, and its visitors look elsewhere. */
function troubleOf(t: Translate, { runtime, directoryExists, git, recovery }: LocalSite): Trouble | undefined {
  const { status, message: log = status } = runtime
  if (directoryExists === false) return { words: t('gone') }
  if (git?.access === 'other-owner') return { words: t('other-owner') }
  // The note of the recovery says it, with the way out.
  if (status !== 'failed' || recovery) return undefined
  // The folder is back.
  if (log.startsWith(FOLDER_GONE)) return undefined
  const reason = log.startsWith(NO_EDITOR) && t('configure', { lines: EDITOR_LINES })
  return { words: [t('state.failed'), reason].filter(Boolean).join('\n'), log }
}
