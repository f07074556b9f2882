import { legible, plainText } from '@kestrove-ai/kvr-api-remotes'
import type { Token, Tokens } from 'marked'
import { createElement, Fragment, memo, type ReactNode, useMemo, useState } from 'react'
import { Guard } from '../timeline/guard.tsx'
import { Stretch } from '../timeline/stretch.tsx'
import { heightOf } from '../timeline/text-height.ts'
import { CodeBlock } from './code-block.tsx'
import { hostBeside } from './link-host.ts'
import { decodeReferences, markdownReader, type Section, safeAddress } from './markdown-tokens.ts'

/**
 * Text of a model as elements. Markup in it stays text, and pictures from elsewhere become links: loading one would
 * tell its server what the model put into the address.
 */
export const Markdown = memo(function Markdown({ text }: { text: string }) {
  const [read] = useState(markdownReader)
  const sections = useMemo(() => readSafely(read, text), [read, text])
  return (
    <div className="kvr-markdown">
      {sections.map((section, index) => (
        <SectionView key={index} section={section} atOnce={index >= sections.length - 2} />
      ))}
    </div>
  )
})

/** What the reader fails at is shown as it was written. */
function readSafely(read: ReturnType<typeof markdownReader>, text: string): readonly Section[] {
  try {
    return read(text)
  } catch (error) {
    console.error('an answer could not be read as markdown:', error)
    return [{ tokens: [{ type: 'html', raw: text, text }], length: text.length }]
  }
}

/** Of a long text the end is drawn first: that is where a conversation is read. */
const SectionView = memo(function SectionView({ section, atOnce }: { section: Section; atOnce: boolean }) {
  const source = useMemo(() => section.tokens.map(({ raw }) => raw).join(''), [section])
  return (
    <Stretch className="kvr-markdown-section" atOnce={atOnce} height={heightOf(source)} text={() => plainText(source)}>
      {() => section.tokens.map((token, index) => <Block key={index} token={token} />)}
    </Stretch>
  )
})

/** While an answer streams only its last block is new. */
const Block = memo(
  ({ token }: { token: Token }) =>
    token.type === 'space' || token.type === 'def' ? null : (
      <Guard source={token.raw}>
        <Drawn token={token} />
      </Guard>
    ),
  (before, after) => isSame(before.token, after.token),
)

/** The same source says the same, but for brackets: their address may have come since. */
function isSame(before: Token, after: Token): boolean {
  if (before === after) return true
  if (before.raw !== after.raw || before.type !== after.type) return false
  return before.type === 'code' || !before.raw.includes('[') || JSON.stringify(before) === JSON.stringify(after)
}

/** A component of its own, so that the guard around it catches what fails in it. */
const Drawn = ({ token }: { token: Token }) => block(token)

function block(token: Token): ReactNode {
  switch (token.type) {
    case 'heading':
      return createElement(
        `h${Math.min(token.depth + 2, 6)}`,
        { 'data-depth': token.depth },
        inline((token as Tokens.Heading).tokens),
      )
    case 'paragraph':
      return <p>{inline(token.tokens)}</p>
    case 'text':
      return token.tokens ? inline(token.tokens) : decodeReferences(token.text)
    case 'code':
      return <CodeBlock code={token.text} language={(token as Tokens.Code).lang ?? ''} />
    case 'blockquote':
      return <blockquote dir="auto">{blocks(token.tokens)}</blockquote>
    case 'list':
      return list(token as Tokens.List)
    case 'table':
      return table(token as Tokens.Table)
    case 'checkbox':
      return span(token)
    case 'formula':
      return <p className="kvr-formula">{token.text}</p>
    case 'hr':
      return <hr />
    case 'html':
      return token.text.trim().startsWith('<!--') ? null : <p className="kvr-source">{token.text}</p>
    default:
      return null
  }
}

function blocks(tokens: readonly Token[] = []): ReactNode {
  return tokens.map((token, index) => <Fragment key={index}>{block(token)}</Fragment>)
}

function list({ ordered, start, items }: Tokens.List): ReactNode {
  const entries = items.map((item, index) => <Item key={index} item={item} />)
  if (!ordered) return <ul dir="auto">{entries}</ul>
  return (
    <ol dir="auto" start={Number(start) || 1}>
      {entries}
    </ol>
  )
}

/** A list can be as long as an answer, and grows as one block. */
const Item = memo(
  ({ item }: { item: Tokens.ListItem }) => <li data-task={item.task || undefined}>{blocks(item.tokens)}</li>,
  (before, after) => isSame(before.item, after.item) && before.item.loose === after.item.loose,
)

function table({ header, rows }: Tokens.Table): ReactNode {
  const cells = (row: readonly Tokens.TableCell[], tag: 'th' | 'td') =>
    row.map((cell, key) =>
      createElement(
        tag,
        { key, align: cell.align ?? undefined, style: { minWidth: leastWidth(cell.text) } },
        inline(cell.tokens.map(withUnits)),
      ),
    )
  return (
    <div className="kvr-markdown-table">
      <table dir="auto">
        <thead>
          <tr>{cells(header, 'th')}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>{cells(row, 'td')}</tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

/** East Asian text breaks between any two signs: beside a long one, a column of names would have one sign a line. */
function leastWidth(text: string): string | undefined {
  const signs = text.match(/[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]/gu)?.length ?? 0
  return signs ? `${Math.min(signs, 5)}em` : undefined
}

/** A narrow column would part a number from its unit. */
function withUnits(token: Token): Token {
  if (token.type !== 'text' || !('text' in token)) return token
  return { ...token, text: token.text.replace(/(\d) (?=[\p{L}%°€$£¥µ]{1,4}(?:[²³/]|$|[\s,.;)]))/gu, '$1\u00a0') }
}

function inline(tokens: readonly Token[] = []): ReactNode {
  return tokens.map((token, index) => <Fragment key={index}>{span(token)}</Fragment>)
}

function span(token: Token): ReactNode {
  switch (token.type) {
    case 'strong':
      return <strong>{inline(token.tokens)}</strong>
    case 'em':
      return <em>{inline(token.tokens)}</em>
    case 'del':
      return <del>{inline(token.tokens)}</del>
    case 'codespan':
      return <code>{token.text}</code>
    case 'br':
      return <br />
    case 'checkbox':
      return <input type="checkbox" checked={token.checked} disabled />
    case 'formula':
      return <span className="kvr-formula">{token.text}</span>
    case 'link':
      return link(token, textOf(token.tokens), inline(token.tokens))
    case 'image': {
      const text = decodeReferences(token.text) || token.href
      return link(token, text, text)
    }
    case 'html':
      return /^<br\s*\/?>$/i.test(token.text) ? <br /> : token.text
    default:
      return 'text' in token ? decodeReferences(token.text) : token.raw
  }
}

function link({ href, title }: Token & { href?: string; title?: string | null }, text: string, children: ReactNode) {
  const address = safeAddress(href ?? '')
  if (!address) return children
  const host = hostBeside(text, address)
  return (
    <>
      <a
        href={address}
        title={title ? `${readable(address)}\n${title}` : readable(address)}
        target="_blank"
        rel="noreferrer"
      >
        {host ? legible(text) : children}
      </a>
      {host && <small className="kvr-link-host"> ({host})</small>}
    </>
  )
}

/** An address as people write it: with Chinese in place of its codes. */
function readable(address: string): string {
  try {
    return legible(decodeURI(address))
  } catch {
    return address
  }
}

/** The text of these as it is read. */
function textOf(tokens: readonly Token[] = []): string {
  return tokens
    .map((token) => ('tokens' in token && token.tokens ? textOf(token.tokens) : 'text' in token ? token.text : ''))
    .map(decodeReferences)
    .join('')
}
