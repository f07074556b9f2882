import { legible } from '@kestrove-ai/kvr-api-remotes'
import { Button, FileTypeIcon } from '@kestrove-ai/kvr-client-ui-primitives'
import { useState } from 'react'
import type { ChatNode } from '../chat.ts'
import { useTexts } from '../use-texts.ts'

/** As many as are seen at a glance. */
const MOST = 6

/** The files that a turn has changed or made. A click opens one. */
export function Outputs({ nodes, open }: { nodes: readonly ChatNode[]; open: (path: string) => void }) {
  const t = useTexts()
  const [all, setAll] = useState(false)
  const paths = outputsOf(nodes)
  if (!paths.length) return null
  const shown = all || paths.length <= MOST + 1 ? paths : paths.slice(0, MOST)
  return (
    <ul className="kvr-outputs" aria-label={t('outputs')}>
      {shown.map((path) => (
        <li key={path}>
          <Button title={legible(path)} onClick={() => open(path)}>
            <FileTypeIcon path={path} />
            <span>{legible(path.split(/[\\/]/).at(-1)!)}</span>
          </Button>
        </li>
      ))}
      {shown.length < paths.length && (
        <li>
          <Button look="quiet" onClick={() => setAll(true)}>
            {t('outputs.all', { count: paths.length })}
          </Button>
        </li>
      )}
    </ul>
  )
}

function outputsOf(nodes: readonly ChatNode[]): string[] {
  const made = nodes.flatMap((node) => {
    if (node.kind !== 'tool-call' || node.card?.kind !== 'edit' || !node.result || node.result.failed) return []
    return node.card.locations?.map(({ path }) => path) ?? []
  })
  return [...new Set(made)]
}
