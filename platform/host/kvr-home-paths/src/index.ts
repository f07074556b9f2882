import { homedir } from 'node:os'
import path from 'node:path'

/** The directory that holds the host's profiles and settings: `KVR_HOME`, else `.kvr` in the user's home. */
export function resolveKvrHome(environment: NodeJS.ProcessEnv = process.env): string {
  return path.resolve(environment.KVR_HOME?.trim() || path.join(homedir(), '.kvr'))
}
