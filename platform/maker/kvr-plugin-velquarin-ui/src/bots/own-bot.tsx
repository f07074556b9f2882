import { Button, IconButton, named, useAttempt } from '@kestrove-ai/kvr-client-ui-primitives'
import type { PageBots, ShownBot } from '@velquarin/vlq-qz-bot/client'
import Share from 'lucide-react/icons/share'
import Trash from 'lucide-react/icons/trash-2'
import { useState } from 'react'
import { ConfirmDialog } from '../pages/confirm-dialog.tsx'
import { BotRow } from './bot-row.tsx'
import { PublishDialog } from './publish-dialog.tsx'
import type { Translate } from './texts.ts'

/** Says something to the bot and shows their conversation. A greeting is said only when they have never talked. */
export type Talk = (botId: string, text: string, options?: { isGreeting?: boolean }) => Promise<void>

interface OwnBotProps {
  t: Translate
  bot: ShownBot
  talk: Talk
  bots: PageBots
  canPublish: boolean
}

export function OwnBot({ t, bot, talk, bots, canPublish }: OwnBotProps) {
  const { id, name, description, icon, setup } = bot
  const { busy, refusal, attempt } = useAttempt()
  const [isLeaving, setLeaving] = useState(false)
  const [isPublishing, setPublishing] = useState(false)
  return (
    <BotRow icon={icon} name={name} detail={description}>
      {setup?.map(({ label, prompt }) => (
        <Button key={label} look="quiet" busy={busy} onClick={() => attempt(() => talk(id, prompt))}>
          {label}
        </Button>
      ))}
      <Button
        aria-label={named(t('talk'), name)}
        busy={busy}
        onClick={() => attempt(() => talk(id, t('greeting'), { isGreeting: true }))}
      >
        {t('talk')}
      </Button>
      {canPublish && (
        <IconButton label={named(t('publish'), name)} onClick={() => setPublishing(true)}>
          <Share size={16} aria-hidden />
        </IconButton>
      )}
      <IconButton label={named(t('remove'), name)} onClick={() => setLeaving(true)}>
        <Trash size={16} aria-hidden />
      </IconButton>
      {refusal && <small role="alert">{t(refusal)}</small>}
      {isPublishing && <PublishDialog t={t} bot={bot} bots={bots} close={() => setPublishing(false)} />}
      {isLeaving && (
        <ConfirmDialog
          t={t}
          title={t('remove.title', { name })}
          hint={t('remove.hint')}
          action={t('remove')}
          confirm={() => {
            setLeaving(false)
            void attempt(() => bots.remove(id))
          }}
          close={() => setLeaving(false)}
        />
      )}
    </BotRow>
  )
}
