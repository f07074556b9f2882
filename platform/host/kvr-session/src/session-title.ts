import type { Context } from '@kestrove-ai/ravlin'
import type { UserMessage } from './contract.ts'
import type { Session } from './sessions.ts'

const LONGEST = 60

/** The service `sessionTitle`: a session is named after its first message until somebody renames it. */
export class SessionTitle {
  constructor(ctx: Context) {
    ctx.on('session/event', (session, event) => {
      if (event.type !== 'user/message' || session.info.title !== null) return
      const title = titleOf(event.data)
      if (title) session.append({ type: 'session/title', data: { title, source: { kind: 'automatic' } } })
    })
  }

  rename(session: Session, title: string): void {
    const text = oneLine(title)
    if (!text) throw new Error('A title needs at least one character.')
    session.append({ type: 'session/title', data: { title: text, source: { kind: 'user' } } })
  }
}

/** The beginning of what was said, cut between two words where that is possible. */
function titleOf({ content }: UserMessage): string {
  const text = oneLine(content.map((part) => (part.type === 'text' ? part.text : '')).join(' '))
  const characters = [...text]
  if (characters.length <= LONGEST) return text
  const cut = characters.slice(0, LONGEST - 1).join('')
  const space = cut.lastIndexOf(' ')
  return `${(space > cut.length / 2 ? cut.slice(0, space) : cut).trimEnd()}…`
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}
