import { IconButton } from '@kestrove-ai/kvr-client-ui-primitives'
import type { UserMessage } from '@kestrove-ai/kvr-session'
import ArrowUp from 'lucide-react/icons/arrow-up'
import Clock from 'lucide-react/icons/clock'
import Pencil from 'lucide-react/icons/pencil'
import X from 'lucide-react/icons/x'
import { UserMessageView } from '../timeline/user-message.tsx'
import { useTexts } from '../use-texts.ts'

interface WaitingMessageProps {
  message: UserMessage
  /** The agent has a question open, and the user may take this message for his answer to it. */
  isBehindQuestion: boolean
  edit?: () => void
  remove: () => void
  /** Given where it waits for the user, after a stop, and not for an answer to end. */
  send?: () => void
}

/** A message that the agent has not taken yet. */
export function WaitingMessage({ message, isBehindQuestion, edit, remove, send }: WaitingMessageProps) {
  const t = useTexts()
  const reason = isBehindQuestion ? 'queued.asked' : 'queued'
  return (
    <UserMessageView content={message.content}>
      <small className="kvr-waiting">
        <Clock size={12} aria-hidden /> {t(send ? 'queued.held' : reason)}
        <span>
          {send && (
            <IconButton label={t('queued.send')} side="top" onClick={send}>
              <ArrowUp size={14} aria-hidden />
            </IconButton>
          )}
          {edit && (
            <IconButton label={t('queued.edit')} side="top" onClick={edit}>
              <Pencil size={13} aria-hidden />
            </IconButton>
          )}
          <IconButton label={t('queued.remove')} side="top" onClick={remove}>
            <X size={14} aria-hidden />
          </IconButton>
        </span>
      </small>
    </UserMessageView>
  )
}
