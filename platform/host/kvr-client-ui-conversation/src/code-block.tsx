import { memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import { CopyButton } from './copy-button.tsx'

type Highlight = (code: string, language: string) => ReactNode

/** Longer code stays plain: colouring it would hold the page up. */
const LONGEST_COLOURED = 60_000

let loaded: Highlight | undefined

export const CodeBlock = memo(function CodeBlock({ code, language }: { code: string; language: string }) {
  // A fence may say more than the language, such as "ts title=index.ts".
  const name = language.split(/[\s,{:]/, 1)[0]!.toLowerCase()
  const highlight = useHighlight(name !== '')
  const content = useMemo(
    () => (highlight && code.length <= LONGEST_COLOURED ? highlight(code, name) : code),
    [highlight, code, name],
  )
  return (
    <div className="kvr-code">
      <div className="kvr-code-head">
        <span>{name}</span>
        <CopyButton text={code} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long lines are scrolled by keyboard too. */}
      <pre tabIndex={0}>
        <code>{content}</code>
      </pre>
    </div>
  )
})

/** The grammars come with the first code that has a language. */
function useHighlight(wanted: boolean): Highlight | undefined {
  const [highlight, setHighlight] = useState(() => loaded)
  useEffect(() => {
    if (!wanted || highlight) return
    let here = true
    void import('./highlight.ts').then((module) => {
      loaded = module.highlight
      if (here) setHighlight(() => module.highlight)
    })
    return () => {
      here = false
    }
  }, [wanted, highlight])
  return highlight
}
