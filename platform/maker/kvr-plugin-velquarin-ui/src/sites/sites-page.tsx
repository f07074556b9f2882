/*
 * Shows the sites of this computer by bringing together two sources: the host's list, which is
 * read again every three seconds, and the notes of SitesWork on what is under way. Work and the
 * way online are made once for an account and kept in a map of this module, so they outlive the
 * panel, which gets them through `inject`. The panel sends the user's wishes to the work, sees its
 * notes change, and reads the list again when the number of busy ones does.
 */
import type { PageContext } from '@kestrove-ai/kvr-client'
import { keepEqualParts, useStore } from '@kestrove-ai/kvr-client-store'
import { Button, installStyles } from '@kestrove-ai/kvr-client-ui-primitives'
import type { VelquarinAuthSnapshot } from 'kvr-plugin-velquarin-provider/client'
import { useEffect, useMemo, useRef, useState } from 'react'
import { ListPage } from '../pages/list-page.tsx'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { CloudSitesDialog } from './cloud-sites-dialog.tsx'
import { NewSiteDialog } from './new-site-dialog.tsx'
import { OnlineBar } from './online-line.tsx'
import { hideSite, showSite } from './show-site.ts'
import { siteModel } from './site-model.ts'
import { NoteRow, SiteRow } from './site-row.tsx'
import { SiteSaves } from './site-saves.ts'
import css from './sites.css?inline'
import { type LocalSite, listLocalSites } from './sites-api.ts'
import { type Note, SitesWork } from './sites-work.ts'
import { sitesTexts, type Texts } from './texts.ts'
import { useSearch } from './use-search.tsx'
import { ShownWays } from './way-dialog.tsx'
import { WayOnline } from './way-online.ts'

installStyles('kvr-plugin-velquarin-ui', 'sites', css)

/** The sites on this computer. */
export const sites: Page = {
  texts: sitesTexts,
  Panel: SitesPanel,
  // The same account gets the same object back. `workOf` must run on a miss alone, because it also
  // registers an overlay under an id made from the owner.
  inject(ctx): Omit<Props, keyof PanelProps> {
    const owner = ownerKeyOf(ctx.get('velquarinAuth')?.getSnapshot())
    const known = works.get(owner) ?? workOf(ctx, owner)
    works.set(owner, known)
    return known
  },
}

/**
 * `online` has to exist before the work, whose callbacks lead to it for saves and for help.
 */
function workOf(ctx: PageContext, owner: string): Pick<Props, 'work' | 'online'> {
  const namespace = 'velquarin-ui.sites'
  const t = ctx.locale.bind(namespace)
  const online = new WayOnline(new SiteSaves(ctx), siteModel(ctx))
  const work = new SitesWork(owner, {
    show(site) {
      const Bar = ({ occasion }: { occasion: string }) => (
        <OnlineBar t={t} site={site} online={online} occasion={occasion} />
      )
      const { name, root, url } = site
      return showSite(ctx, { name, root, url, Bar })
    },
    hide: (root) => hideSite(ctx, root),
    save: (site) => online.go(site, 'save'),
    // A refusal without words of the host passes on the name of a text, such as `issue.manager`,
    // which an agent could not read. Hence the way through `t`.
    askAgent: (root, context) => online.saves.askForHelp(root, { ...context, message: t(context.message) }),
  })
  // The caller knows just the folder, so the site is looked up in a fresh list. The page is
  // selected before the pull begins, and the note is then in sight. For a folder that is not
  // listed, nothing more happens than that; if the list fails, the page isn't selected either.
  const pull = async (root: string) => {
    const site = (await listLocalSites()).find((one) => one.root === root)
    ctx.layout.selectPanel('sites')
    if (site) work.pull(site)
  }
  const given = { online, pull }
  const slot = { name: 'shell.overlay', id: `${namespace} ${owner}`, locale: namespace, inject: () => given }
  ctx.slots.inject(slot.name, () => ctx.slots.register(slot, ShownWays))
  return { work, online }
}

/** One for each account, however often its page is shown. */
const works = new Map<string, Pick<Props, 'work' | 'online'>>()

/** By which the host knows whose sites these are. */
function ownerKeyOf({ tenant, user }: Partial<VelquarinAuthSnapshot> = {}): string {
  // Tenant `acme` and user `mei` give `["acme","mei"]`. A user without an id is known by the phone
  // number, and when nobody is signed in the key is `[null,null]`.
  return JSON.stringify([tenant?.id, user?.id ?? user?.phone ?? null])
}

const REFRESH_MS = 3000

interface Props extends PanelProps<Texts> {
  work: SitesWork
  online: WayOnline
}

function SitesPanel({ t, close, work, online }: Props) {
  // The loader is made once per mounted panel, as it remembers the last list. A new one at each
  // drawing would start from an empty list and lose the objects that are to stay the same.
  const listing = useListing(useMemo(listWithoutChange, []))
  const { reload } = listing
  const notes = useStore(work.notes)
  const [dialog, setDialog] = useState<'new' | 'cloud'>()

  // A change in either direction counts: work that begins or ends may have altered what the host
  // lists. The ref starts with the present number, so the first drawing asks for no second load.
  const busy = Object.values(notes).filter(({ kind }) => kind === 'busy').length
  const lastBusy = useRef(busy)
  useEffect(() => {
    if (lastBusy.current !== busy) reload()
    lastBusy.current = busy
  }, [busy, reload])
  const isListed = listing.state === 'ready'
  // Servers of sites come and go by themselves. A reason why there is no list stays until the user tries again.
  useEffect(() => {
    if (!isListed) return
    // A hidden window skips its turn, and the timer goes on for when it is seen again.
    const timer = setInterval(() => document.hidden || reload(), REFRESH_MS)
    return () => clearInterval(timer)
  }, [isListed, reload])

  const items = listing.state === 'ready' ? listing.items : undefined
  useEffect(() => {
    if (!items) return
    // This goes on in the background, and a failure is dropped without a word to the user.
    const remember = (some: readonly LocalSite[]) => void online.remember(some).catch(() => undefined)
    remember(items)
    // There may have been no network before. A site without a repository may have got one since this list was read.
    const lookAgain = () => remember(items.filter(({ git }) => git))
    window.addEventListener('focus', lookAgain)
    return () => window.removeEventListener('focus', lookAgain)
  }, [items, online])

  // Notes of sites that are listed already have no root and put `undefined` in here, which matches
  // no site.
  const making = new Set(Object.values(notes).map(({ root }) => root))
  const known = items?.filter(({ root }) => !making.has(root)) ?? []
  // The line break keeps a match from running from the end of the name into the folder.
  const { found, field } = useSearch(t, known, ({ name, root }) => `${name}\n${root}`)
  // Taken from `known` and not from `found`: otherwise a site that the search hides would come
  // back as a bare row for its note. Notes under other keys, such as `add` or the token of a new
  // site, get rows of their own at the top, whatever is searched for.
  const ids = new Set(known.map(({ id }) => id))
  const rows = [...Object.entries(notes).filter(([key]) => !ids.has(key)), ...found]
  return (
    <>
      <ListPage<[key: string, Note] | LocalSite>
        t={t}
        close={close}
        listing={listing.state === 'ready' ? { ...listing, items: rows } : listing}
        empty={field ? t('none') : t('empty')}
        actions={
          listing.state === 'ready' && (
            <>
              <Button onClick={() => setDialog('new')}>{t('new')}</Button>
              <Button onClick={() => work.add()}>{t('add')}</Button>
              <Button onClick={() => setDialog('cloud')}>{t('cloud')}</Button>
            </>
          )
        }
        filters={field}
      >
        {(row) =>
          Array.isArray(row) ? (
            <NoteRow key={row[0]} t={t} note={row[1]} forget={() => work.forget(row[0])} />
          ) : (
            <SiteRow key={row.id} t={t} site={row} note={notes[row.id]} work={work} online={online} />
          )
        }
      </ListPage>
      {dialog === 'new' && <NewSiteDialog t={t} work={work} close={() => setDialog(undefined)} />}
      {dialog === 'cloud' && <CloudSitesDialog t={t} work={work} local={known} close={() => setDialog(undefined)} />}
    </>
  )
}

/** A site that is as it was stays the same object, and its row is not drawn again. */
function listWithoutChange(): typeof listLocalSites {
  // Stays as it was when a request fails, so the next list is still compared with the last good
  // one.
  let last: LocalSite[] = []
  return async (signal) => {
    last = keepEqualParts(last, await listLocalSites(signal))
    return last
  }
}
