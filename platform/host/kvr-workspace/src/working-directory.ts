import type { Agent } from '@kestrove-ai/kvr-agent'
import type { Session } from '@kestrove-ai/kvr-session'

/** The service `workingDirectory`. */
export interface WorkingDirectory {
  /** The folder that the agent works in, once it is known to exist; nothing for a session without one. */
  ensure(agent: Pick<Agent, 'session'>, signal?: AbortSignal): Promise<string | undefined>
  get(session: Session): string | undefined
}

declare module '@kestrove-ai/ravlin' {
  interface Services {
    workingDirectory: WorkingDirectory
  }
}
