import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Session } from '@kestrove-ai/kvr-session'

/** A file as an agent has read or written it; its conversation keeps this beside the result of the call. */
export interface SeenFile {
  file: string
  version: string
}

/** Which version of each file an agent knows, also from before a restart. */
export class SeenFiles {
  readonly #known = new WeakMap<Session, Map<string, string>>()

  note(agent: Agent | undefined, { file, version }: SeenFile): void {
    if (agent) this.#of(agent.session).set(file, version)
  }

  /** Whoever calls without an agent knows what he does. */
  isKnown(agent: Agent | undefined, file: string): boolean {
    return !agent || this.#of(agent.session).has(file)
  }

  /** Whether the agent knows the file in another version. */
  isOther(agent: Agent | undefined, { file, version }: SeenFile): boolean {
    const known = agent && this.#of(agent.session).get(file)
    return known !== undefined && known !== version
  }

  #of(session: Session): Map<string, string> {
    const known = this.#known.get(session) ?? new Map(session.events.flatMap(seenIn))
    this.#known.set(session, known)
    return known
  }
}

function seenIn({ type, data }: Session['events'][number]): [string, string][] {
  if (type !== 'tool/result' || !['read', 'write', 'edit'].includes(data.result.name)) return []
  const { file, version } = Object(data.result.value) as Partial<SeenFile>
  return typeof file === 'string' && typeof version === 'string' ? [[file, version]] : []
}
