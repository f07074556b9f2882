import type { PageBots } from '@velquarin/vlq-qz-bot/client'
import Bot from 'lucide-react/icons/bot'
import { ListPage, ListRow } from '../pages/list-page.tsx'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { botsTexts } from './texts.ts'

/** Bots that are ready to be added. */
export const bots: Page = {
  id: 'bots',
  icon: Bot,
  texts: botsTexts,
  Panel: BotsPanel,
  inject: (ctx) => ({ listTemplates: async () => ctx.qzBots.templates() }),
}

function BotsPanel({ t, close, listTemplates }: PanelProps & { listTemplates: PageBots['templates'] }) {
  return (
    <ListPage t={t} close={close} listing={useListing(listTemplates)}>
      {({ id, version, name, description }) => <ListRow key={`${id} ${version}`} title={name} detail={description} />}
    </ListPage>
  )
}
