const COMMIT_ID = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/

/** A path may begin or end with a blank, so only the line break goes. */
export function lineOf(answer: string): string {
  return answer.replace(/\r?\n$/, '')
}

/** The short name of a branch. Git puts "heads/" before it where a tag has that name, too. */
export function branchIn(answer: string): string {
  return answer.trim().replace(/^heads\//, '')
}

export function commitIn(answer: string): string | undefined {
  const commit = answer.trim()
  return COMMIT_ID.test(commit) ? commit : undefined
}

/** The commit in what `ls-remote` says of this one reference. */
export function listedCommit(listed: string, ref: string): string | undefined {
  const [commit = '', name, ...rest] = listed.trim().split(/\s+/)
  return name === ref && !rest.length ? commitIn(commit) : undefined
}

/** What `rev-list --left-right --count` says. */
export function countsOf(answer: string): { left: number; right: number } | undefined {
  const [, left, right] = /^\s*(\d+)\s+(\d+)\s*$/.exec(answer) ?? []
  return left && right ? { left: Number(left), right: Number(right) } : undefined
}
