import path from 'node:path'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { Context } from '@kestrove-ai/ravlin'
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

export function apply(ctx: Context): void {
  ctx.provide('credentials', new Credentials(ctx, path.join(resolveKvrHome(), 'credentials.json')))
}
