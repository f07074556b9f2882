import { memo, useEffect, useMemo, useState } from 'react'
import { colouredLength, escapeMarkup, partsOf } from './code-lines.ts'
import { CopyButton } from './copy-button.tsx'

type Highlight = (code: string, language: string) => string | undefined

/** Longer code stays plain: colouring it would hold the page up. */
const LONGEST_COLOURED = 60_000
/** Code that has not grown for so long is taken for complete. */
const SETTLED_MS = 200

let loaded: Highlight | undefined

export const CodeBlock = memo(function CodeBlock({ code, language }: { code: string; language: string }) {
  // A fence may say more than the language, such as "ts title=index.ts".
  const name = language.split(/[\s,{:]/, 1)[0]!.toLowerCase()
  const parts = useColouredParts(code, name)
  return (
    <div className="kvr-code">
      <div className="kvr-code-head">
        <span>{name}</span>
        <CopyButton text={code} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long lines are scrolled by keyboard too. */}
      <pre tabIndex={0}>
        <code>
          {parts.map((markup, index) => (
            <Part key={index} markup={markup} />
          ))}
        </code>
      </pre>
    </div>
  )
})

/** As markup: thousands of coloured words are not worth a component each. All but the colours is escaped in it. */
const Part = memo(function Part({ markup }: { markup: string }) {
  return <span dangerouslySetInnerHTML={{ __html: markup }} />
})

function useColouredParts(code: string, language: string): string[] {
  const highlight = useHighlight(language !== '')
  const [settled, setSettled] = useState(code)
  useEffect(() => {
    if (code === settled) return
    const timer = setTimeout(() => setSettled(code), SETTLED_MS)
    return () => clearTimeout(timer)
  }, [code, settled])
  const length = code === settled ? code.length : colouredLength(code)
  const head = code.slice(0, length)
  const coloured = useMemo(
    () => (highlight && head.length <= LONGEST_COLOURED ? highlight(head, language) : undefined) ?? escapeMarkup(head),
    [highlight, head, language],
  )
  return useMemo(() => partsOf(coloured + escapeMarkup(code.slice(length))), [coloured, code, length])
}

/** The grammars come with the first code that has a language. */
function useHighlight(wanted: boolean): Highlight | undefined {
  const [highlight, setHighlight] = useState(() => loaded)
  useEffect(() => {
    if (!wanted || highlight) return
    let here = true
    const colour = (module: { highlight: Highlight }) => {
      loaded = module.highlight
      if (here) setHighlight(() => module.highlight)
    }
    // Without the host, code keeps one colour.
    import('./highlight.ts').then(colour, () => undefined)
    return () => {
      here = false
    }
  }, [wanted, highlight])
  return highlight
}
