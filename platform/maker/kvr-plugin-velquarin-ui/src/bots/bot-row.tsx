import type { ShownBot } from '@velquarin/vlq-qz-bot/client'
import type { ReactNode } from 'react'
import { BotIcon } from './bot-icon.tsx'

interface BotRowProps {
  icon: ShownBot['icon']
  name: string
  detail: string
  /** What can be done with the bot. */
  children: ReactNode
}

export function BotRow({ icon, name, detail, children }: BotRowProps) {
  return (
    <li className="velquarin-row">
      <div className="velquarin-bot">
        <BotIcon {...icon} />
        <div>
          <strong>{name}</strong>
          <small>{detail}</small>
        </div>
      </div>
      {children}
    </li>
  )
}
