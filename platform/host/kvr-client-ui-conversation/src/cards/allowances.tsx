/*
 * Shows what one session has been allowed as a folded list, and nothing at all while the list is
 * empty. The list lives in local state that only watch fills. A click hands the whole allowance to
 * takeBack and changes nothing here, so a row goes when watch tells of a new list.
 */
import { legible } from '@kestrove-ai/kvr-api-remotes'
import { Button } from '@kestrove-ai/kvr-client-ui-primitives'
import type { Allowance } from '@kestrove-ai/kvr-session'
import { useEffect, useState } from 'react'
import { useTexts } from '../use-texts.ts'

export interface AllowanceActions {
  watch(sessionId: string, hear: (allowances: readonly Allowance[]) => void): () => void
  takeBack(sessionId: string, allowance: Allowance): void
}

/** What the user has allowed for this conversation, each with a button that takes it back. */
export function Allowances({ sessionId, watch, takeBack }: { sessionId: string } & AllowanceActions) {
  const t = useTexts()
  const [allowances, setAllowances] = useState<readonly Allowance[]>([])
  // What watch returns is the cleanup, so a change of session ends the old watching first. A watch
  // with a new identity on each render would subscribe anew each time.
  useEffect(() => watch(sessionId, setAllowances), [sessionId, watch])
  if (!allowances.length) return null
  return (
    <details className="kvr-allowances">
      <summary>{t('allowances', { count: allowances.length })}</summary>
      <ul>
        {allowances.map((allowance) => {
          const { kind, name, folder, isFile } = allowance
          // A file is worded as one whatever its kind is.
          const text = isFile ? 'allowed.file' : `allowed.${kind}`
          const what = kind === 'run' ? <code title={folder}>{legible(name)}</code> : t(text, { name: legible(name) })
          return (
            <li key={JSON.stringify(allowance)}>
              <span>{what}</span>
              <Button look="quiet" onClick={() => takeBack(sessionId, allowance)}>
                {t('allowances.takeBack')}
              </Button>
            </li>
          )
        })}
      </ul>
    </details>
  )
}
