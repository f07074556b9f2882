import { stat } from 'node:fs/promises'
import type { Session } from '@kestrove-ai/kvr-session'

/** The service `workingDirectory`. */
export class WorkingDirectory {
  /** The folder that the agent works in, once it is known to exist; nothing for a session without one. */
  async ensure({ session }: { session: Session }, signal?: AbortSignal): Promise<string | undefined> {
    const directory = this.get(session)
    if (directory === undefined) return undefined
    const there = await stat(directory).then(
      (info) => info.isDirectory(),
      () => false,
    )
    signal?.throwIfAborted()
    // The page recognises this sentence and offers to choose another folder.
    if (!there) throw new Error(`working-directory: directory does not exist: ${JSON.stringify(directory)}`)
    return directory
  }

  get(session: Session): string | undefined {
    return session.header.cwd
  }
}
