import { INDEX_PAGE, MODULES_MARK, PAGE_SCRIPT_FILE, PAGE_SCRIPT_PATH } from '@kestrove-ai/kvr-client'
import type { FileShelf } from './file-shelf.ts'

/** One thing that the index page carries. Rows of a kind and place keep their order. */
export type IndexRow =
  | { kind: 'global'; name: string; value: unknown }
  | { kind: 'style'; text: string }
  | { kind: 'script'; placement: 'head' | 'body'; text: string }
  /** A script file, fetched at once and run in order when the page has been read. Those of the file shelf come as one. */
  | { kind: 'module'; url: string }

export function renderIndexPage(rows: readonly IndexRow[], files: FileShelf): string {
  const atEnd = (row: IndexRow) => row.kind === 'module' || (row.kind === 'script' && row.placement === 'body')
  const modules = rows.flatMap((row) => (row.kind === 'module' && files.has(row.url) ? row.url : []))
  const isAmongThem = (row: IndexRow) => row.kind === 'module' && modules.includes(row.url)
  const head = rows.filter((row) => !atEnd(row)).map(render)
  const body = rows.filter((row) => atEnd(row) && !isAmongThem(row)).map(render)
  // One script starts the page sooner than twenty.
  if (modules.length) body.unshift(script(files.addressOfAll(modules), MODULES_MARK))
  return INDEX_PAGE.replace(PAGE_SCRIPT_PATH, () => files.addressOf(PAGE_SCRIPT_FILE))
    .replace('</head>', (end) => head.join('') + end)
    .replace('</body>', (end) => body.join('') + end)
}

function render(row: IndexRow): string {
  switch (row.kind) {
    case 'global':
      return `<script>window[${literal(row.name)}]=${literal(row.value)}</script>\n`
    case 'style':
      return `<style>${row.text.replace(/<\/(?=style)/gi, '<\\/')}</style>\n`
    case 'script':
      // In program text these two can only stand in literals, where the backslash changes nothing.
      return `<script>${row.text.replace(/<(?=\/script|!--)/gi, '<\\')}</script>\n`
    case 'module':
      return script(row.url)
  }
}

function script(url: string, mark = ''): string {
  // Without the high priority a browser fetches such scripts one after the other.
  return `<script defer fetchpriority="high" ${mark} src="${attribute(url)}"></script>\n`
}

function literal(value: unknown): string {
  return (JSON.stringify(value) ?? 'undefined').replaceAll('<', '\\u003c')
}

function attribute(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('"', '&quot;')
}
