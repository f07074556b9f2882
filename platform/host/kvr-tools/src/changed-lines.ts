/** What a change takes away and what it adds, for somebody who has to allow it. */
export function changedLines(before: string, after: string): string {
  const old = before ? before.split('\n') : []
  const next = after ? after.split('\n') : []
  const shorter = Math.min(old.length, next.length)
  let start = 0
  while (start < shorter && old[start] === next[start]) start += 1
  let end = 0
  while (end < shorter - start && old.at(-1 - end) === next.at(-1 - end)) end += 1
  return [
    ...old.slice(start, old.length - end).map((line) => signed('−', line)),
    ...next.slice(start, next.length - end).map((line) => signed('+', line)),
  ].join('\n')
}

/** Empty lines stay empty: many of them are shown as one, so that nothing hides behind them. */
function signed(sign: string, line: string): string {
  return line.trim() && `${sign} ${line}`
}
