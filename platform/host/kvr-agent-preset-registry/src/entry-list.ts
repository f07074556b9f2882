/** What is wrong with the plugin list of an agent preset; nothing when it can be loaded. */
export function entryListProblem(list: unknown, place = 'plugins'): string | undefined {
  if (!Array.isArray(list)) return `${place} must be a list`
  for (const [index, entry] of list.entries()) {
    const here = `${place}[${index}]`
    if (typeof entry !== 'object' || entry === null || Array.isArray(entry)) return `${here} must be a map`
    const problem = entry.group ? entryListProblem(entry.config, `${here}.config`) : nameProblem(entry.name, here)
    if (problem) return problem
  }
  return undefined
}

function nameProblem(name: unknown, place: string): string | undefined {
  return typeof name === 'string' && name ? undefined : `${place} must name a plugin`
}
