/** Something on a page that can be clicked or filled, as the tool names it. */
export interface TabwrightSnapshotNode {
  ref: string
  role: string
  name: string
}

const NODE = /^\s*(@e\d+)[ \t]*(?:\[([^\]]+)\]|([\w-]+))?[ \t]*(.*)$/s

/** One line each, beginning with its ref. What is named again further down keeps its first line. */
export function parseSnapshotText(text: string): TabwrightSnapshotNode[] {
  const nodes = new Map<string, TabwrightSnapshotNode>()
  for (const line of text.split(/\r?\n/)) {
    const [, ref, phrase, word, label = ''] = NODE.exec(line) ?? []
    if (!ref || nodes.has(ref)) continue
    const role = (phrase ?? word ?? '').trim() || 'unknown'
    nodes.set(ref, { ref, role, name: label.trim().replace(/^"(.*)"$/s, '$1') })
  }
  return [...nodes.values()]
}
