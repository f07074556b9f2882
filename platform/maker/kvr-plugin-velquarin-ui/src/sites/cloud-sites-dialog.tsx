import { Button, Modal, named } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import { ListRow, NoList } from '../pages/list-page.tsx'
import { useListing } from '../pages/use-listing.ts'
import { CloudAccessDialog } from './cloud-access-dialog.tsx'
import { type CloudSite, type LocalSite, listCloudSites } from './sites-api.ts'
import type { SitesWork } from './sites-work.ts'
import type { Translate } from './texts.ts'
import { useSearch } from './use-search.tsx'

interface CloudSitesDialogProps {
  t: Translate
  work: SitesWork
  /** Those on this computer. */
  local: readonly LocalSite[]
  close: () => void
}

/** The organisation's sites in the cloud, to be worked on here. */
export function CloudSitesDialog({ t, work, local, close }: CloudSitesDialogProps) {
  const listing = useListing(listCloudSites)
  const [wanted, setWanted] = useState<CloudSite>()
  const items = listing.state === 'ready' ? listing.items : []
  const { found, field } = useSearch(t, items, ({ name, repoUrl }) => `${name}\n${repoUrl}`)
  // Its repository only takes members.
  if (wanted) return <CloudAccessDialog t={t} site={wanted} close={close} />
  const get = (site: CloudSite) => {
    if (site.provider === 'gitcode') return setWanted(site)
    work.clone(site)
    close()
  }
  const link = (copy: LocalSite, site: CloudSite) => {
    work.link(copy, site)
    close()
  }
  return (
    <Modal open title={t('cloud.title')} closeLabel={t('close')} onClose={close}>
      {field}
      {found.length ? (
        <ul className="velquarin-cloud-sites">
          {found.map((site) => (
            <CloudSiteRow key={site.siteId} t={t} site={site} local={local} get={get} link={link} />
          ))}
        </ul>
      ) : (
        <NoList t={t} listing={listing} empty={field ? t('none') : t('cloud.empty')} />
      )}
    </Modal>
  )
}

interface CloudSiteRowProps extends Pick<CloudSitesDialogProps, 't' | 'local'> {
  site: CloudSite
  get: (site: CloudSite) => void
  link: (copy: LocalSite, site: CloudSite) => void
}

function CloudSiteRow({ t, site, local, get, link }: CloudSiteRowProps) {
  const { siteId, name, repoUrl } = site
  const present = local.filter(({ directoryExists }) => directoryExists !== false)
  const copy = present.find(({ git }) => git?.access === 'current' && git.owner?.siteId === siteId)
  // Of an earlier version, which did not note whose it is.
  const unlinked = present.find(({ git }) => git?.access === 'unlinked' && git.remoteUrl === repoUrl)
  return (
    <ListRow title={name} detail={copy?.root ?? unlinked?.root ?? repoUrl}>
      {copy ? (
        <small>{t('cloud.here')}</small>
      ) : (
        <>
          {unlinked && (
            <Button aria-label={named(t('cloud.link'), name)} onClick={() => link(unlinked, site)}>
              {t('cloud.link')}
            </Button>
          )}
          <Button aria-label={named(t('cloud.get'), name)} onClick={() => get(site)}>
            {t('cloud.get')}
          </Button>
        </>
      )}
    </ListRow>
  )
}
