interface Row {
  id: string
  title: string
  path: string
}

/** By id, for rows whose title others have too: as much of the path's end as tells them apart. */
export function distinguishingPathSuffixes(rows: readonly Row[]): ReadonlyMap<string, string> {
  const suffixes = new Map<string, string>()
  for (const peers of Map.groupBy(rows, ({ title }) => title).values()) {
    // Separators are parts too, and the last one is empty when the path ends in one.
    let open = peers.length > 1 ? peers.map(({ id, path }) => ({ id, parts: path.split(/([\\/])/) })) : []
    for (let length = 1; open.length; length += 2) {
      const alike = Map.groupBy(open, ({ parts }) => parts.slice(-length).join(''))
      for (const [suffix, same] of alike) for (const { id } of same) suffixes.set(id, suffix)
      open = [...alike].flatMap(([suffix, same]) =>
        suffix && same.length === 1 ? [] : same.filter(({ parts }) => length < parts.length),
      )
    }
  }
  return suffixes
}
