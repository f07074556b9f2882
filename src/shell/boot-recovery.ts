import { readFileSync } from 'node:fs'
import type { IndexRow } from '@kestrove-ai/kvr-webserver'
import { builtModule } from '../common/package-paths.ts'
import style from './boot-recovery.css?inline'

let script: string | undefined

/**
 * What the host's index page gets, so that there is a way out where its plugins can't be loaded: they run with the
 * page itself.
 */
export function desktopBootRecoveryInjections(): IndexRow[] {
  script ??= readFileSync(builtModule('boot-recovery-panel'), 'utf8')
  return [
    { kind: 'style', text: style },
    { kind: 'script', placement: 'body', text: script },
  ]
}
