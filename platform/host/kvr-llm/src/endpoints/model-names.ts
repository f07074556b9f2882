/** The name under which a service lists a model, whose short form the user may have typed. */
export function listedName(typed: string, offered: readonly string[]): string | undefined {
  if (offered.includes(typed)) return typed
  const wanted = plain(typed)
  const same = offered.filter((name) => plain(name) === wanted)
  if (same.length === 1) return same[0]
  const ending = offered.filter((name) => plain(name).endsWith(`/${wanted}`))
  return ending.length === 1 ? ending[0] : undefined
}

/** The models of a list, those first whose names are most like this one. */
export function nearest(typed: string, offered: readonly string[]): string[] {
  const wanted = pairsOf(plain(typed))
  const likeness = new Map(offered.map((name) => [name, likenessOf(wanted, plain(name))]))
  return [...offered].sort((one, other) => likeness.get(other)! - likeness.get(one)!)
}

function plain(name: string): string {
  return name
    .toLowerCase()
    .replace(/^models\//, '')
    .replace(/:latest$/, '')
}

/** The share of letter pairs that two names have in common. The maker's name before a slash counts for little. */
function likenessOf(wanted: ReadonlySet<string>, name: string): number {
  const share = (pairs: ReadonlySet<string>) => {
    const common = [...pairs].filter((pair) => wanted.has(pair)).length
    return (2 * common) / (wanted.size + pairs.size || 1)
  }
  return Math.max(share(pairsOf(name)), share(pairsOf(name.slice(name.lastIndexOf('/') + 1))))
}

function pairsOf(name: string): Set<string> {
  return new Set(Array.from(name, (letter, index) => letter + (name[index + 1] ?? '')))
}
