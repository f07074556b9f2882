import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { ProtocolSession } from './protocol.ts'

/** All but cookies, which belong to one port from the start. */
const STORED = 'file_systems,indexeddb,local_storage,service_workers,cache_storage,storage_buckets'

/**
 * What frames of other sites store outlives them. A worker or a script that was kept for a port of this machine would
 * answer in place of the application once that has the port, so an application that moves there begins with nothing.
 */
export async function moveTo(origin: string, session: ProtocolSession, profile: string): Promise<void> {
  if (!/^https?:/.test(origin) || lastOrigin(profile) === origin) return
  await Promise.all([
    session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORED }),
    session.send('Network.clearBrowserCache'),
  ])
  keepOrigin(origin, profile)
}

/** For the next start. An application that is the first to store anything has nothing to fear, and need not wait. */
export function keepOrigin(origin: string, profile: string): void {
  try {
    writeFileSync(recordIn(profile), origin, { mode: 0o600 })
  } catch {
    // On a full disk it begins with nothing once more.
  }
}

const recordIn = (profile: string) => path.join(profile, 'own-origin')

function lastOrigin(profile: string): string | undefined {
  try {
    return readFileSync(recordIn(profile), 'utf8')
  } catch {
    return undefined
  }
}
