import type { ThemeSource } from './contract.ts'
import { identity, pages } from './runtime.ts'

/** What pages learn when they ask whether the user prefers light or dark. */
export const theme = {
  get source(): ThemeSource {
    return identity.theme
  },
  set source(source: ThemeSource) {
    identity.theme = source
    for (const page of pages) page.applyTheme()
  },
}
