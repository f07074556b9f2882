import { accept, HOST_AWAY } from '@kestrove-ai/kvr-api-remotes'
import type {} from '@kestrove-ai/kvr-client-connection/client'
import Bot from 'lucide-react/icons/bot'
import { ListPage, ListRow } from '../pages/list-page.tsx'
import type { Page, PanelProps } from '../pages/page.ts'
import { useListing } from '../pages/use-listing.ts'
import { BOTS_REMOTE, type BotTemplate } from './bots-remote.ts'
import { botsTexts } from './texts.ts'

/** Bots that are ready to be added. */
export const bots: Page = {
  id: 'bots',
  icon: Bot,
  texts: botsTexts,
  Panel: BotsPanel,
  inject: (ctx) => ({
    listTemplates: async (signal: AbortSignal) =>
      accept((await ctx.get(`remote.${BOTS_REMOTE}`)?.templates(signal)) ?? HOST_AWAY),
  }),
}

type Props = PanelProps & { listTemplates: (signal: AbortSignal) => Promise<BotTemplate[]> }

function BotsPanel({ t, close, listTemplates }: Props) {
  return (
    <ListPage t={t} close={close} listing={useListing(listTemplates)}>
      {({ id, version, name, description }) => <ListRow key={`${id} ${version}`} title={name} detail={description} />}
    </ListPage>
  )
}
