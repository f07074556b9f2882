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
  const file = path.join(profile, 'application-origin')
  if (!/^https?:/.test(origin) || lastOrigin(file) === origin) return
  await Promise.all([
    session.send('Storage.clearDataForOrigin', { origin, storageTypes: STORED }),
    session.send('Network.clearBrowserCache'),
  ])
  try {
    writeFileSync(file, origin, { mode: 0o600 })
  } catch {
    // On a full disk it begins with nothing once more.
  }
}

function lastOrigin(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined
  }
}
