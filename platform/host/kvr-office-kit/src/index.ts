import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import type { OfficeKit } from './office-kit.ts'
import { OfficeProgram } from './office-kit.ts'

export type { OfficeDocument, OfficeKit, OfficePdf } from './office-kit.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Only there when this machine has an office program. */
    officeKit: OfficeKit
  }
}

export const name = 'office-kit'
export const inject = ['subprocess']

export function apply(ctx: Context): void {
  // On its own: the start waits for every plugin, and the search for the program would be its last.
  ctx.inject([], async (scope) => {
    const program = await findProgram(ctx.subprocess)
    if (!program) return
    const kit = new OfficeProgram(ctx.subprocess, program)
    scope.provide('officeKit', kit)
    scope.effect(() => () => kit.dispose(), 'office-kit: its folder')
  })
}

/** Where LibreOffice's installers put it, besides the search path. */
const USUAL_PLACES = [
  'soffice',
  'libreoffice',
  '/Applications/LibreOffice.app/Contents/MacOS/soffice',
  'C:\\Program Files\\LibreOffice\\program\\soffice.com',
]

async function findProgram(subprocess: SubprocessService): Promise<string | undefined> {
  for (const name of USUAL_PLACES) {
    const found = await subprocess.resolveExecutable(name).catch(() => undefined)
    if (found) return found
  }
  return undefined
}
