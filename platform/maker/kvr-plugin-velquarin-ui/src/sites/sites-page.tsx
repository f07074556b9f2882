import PanelsTopLeft from 'lucide-react/icons/panels-top-left'
import { ListPage, ListRow } from '../pages/list-page.tsx'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { listLocalSites } from './sites-api.ts'
import { sitesTexts } from './texts.ts'

/** The sites on this computer. */
export const sites: Page = { id: 'sites', icon: PanelsTopLeft, texts: sitesTexts, Panel: SitesPanel }

function SitesPanel({ t, close }: PanelProps) {
  return (
    <ListPage t={t} close={close} listing={useListing(listLocalSites)}>
      {({ id, name, root }) => <ListRow key={id} title={name} detail={root} />}
    </ListPage>
  )
}
