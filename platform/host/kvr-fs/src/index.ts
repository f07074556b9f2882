import type { Context } from '@kestrove-ai/ravlin'
import type { FileInfo, FileSystem, FileTarget } from './file-system.ts'
import { LocalFiles } from './file-system.ts'

export type { FileEntry, FileInfo, FileSystem, FileTarget } from './file-system.ts'
export { hiddenFiles, isWithin, locate, namesOwnFiles, ownFiles, placeOf, readablePath } from './paths.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    fs: FileSystem
  }

  interface Events {
    /** The agent of this call has seen the file as it is in this version. */
    'fs/observed': (target: FileTarget, seen: { kind: 'present' } & Pick<FileInfo, 'version'>, call: object) => void
  }
}

export const name = 'fs'

export function apply(ctx: Context): void {
  ctx.provide('fs', new LocalFiles())
}
