import type { Translate } from '@kestrove-ai/kvr-client'
import { Button, Modal } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import { ListRow, NoList } from '../pages/list-page.tsx'
import { useListing } from '../pages/use-listing.ts'
import { CloudAccessDialog } from './cloud-access-dialog.tsx'
import { type CloudSite, type LocalSite, listCloudSites } from './sites-api.ts'
import type { SitesWork } from './sites-work.ts'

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
  const copies = new Map(local.map(({ git, root }) => [git?.access === 'current' && git.owner?.siteId, root]))
  // Its repository only takes members.
  if (wanted) return <CloudAccessDialog t={t} site={wanted} close={close} />
  return (
    <Modal open title={t('cloud.title')} closeLabel={t('close')} onClose={close}>
      {listing.state === 'ready' && listing.items.length ? (
        <ul className="velquarin-cloud-sites">
          {listing.items.map((site) => (
            <ListRow key={site.siteId} title={site.name} detail={copies.get(site.siteId) ?? site.repoUrl}>
              {copies.has(site.siteId) ? (
                <small>{t('cloud.here')}</small>
              ) : (
                <Button
                  aria-label={`${t('cloud.get')}: ${site.name}`}
                  onClick={() => {
                    if (site.provider === 'gitcode') return setWanted(site)
                    work.clone(site)
                    close()
                  }}
                >
                  {t('cloud.get')}
                </Button>
              )}
            </ListRow>
          ))}
        </ul>
      ) : (
        <NoList t={t} listing={listing} empty={t('cloud.empty')} />
      )}
    </Modal>
  )
}
