import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
import { removeLeftovers } from 'durable-files'
import { Credentials } from './credentials.ts'

export { environmentCredential } from './credentials.ts'
export type { Credentials }

declare module '@kestrove-ai/ravlin' {
  interface Services {
    credentials: Credentials
  }
  interface Events {
    /** The secret behind a reference may be another one now. */
    'credentials/reference-updated': (reference: string) => void
    /** The secret that is kept for a reference was written or removed. */
    'credentials/record-updated': (reference: string) => void
  }
}

export const name = 'credentials'

export async function apply(ctx: Context): Promise<void> {
  const file = path.join(resolveKvrHome(), 'credentials.json')
  ctx.provide('credentials', new Credentials(ctx, file))
  // A change that died with its process has left the secrets beside the file.
  await removeLeftovers(file).catch((error) =>
    ctx.logger.warn('what a former change of the secrets has left could not be removed:', error),
  )
}
