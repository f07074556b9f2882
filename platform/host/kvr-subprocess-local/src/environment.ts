type Environment = Readonly<Record<string, string | undefined>>

/** Lays `changes` over `base`; a key without a value removes the variable. */
export function overlay(
  base: Environment,
  changes: Environment = {},
  platform = process.platform,
): Record<string, string> {
  const result = new Map(Object.entries(base))
  for (const [name, value] of Object.entries(changes)) {
    // Windows knows one variable under every spelling, and would take the first.
    const same = platform === 'win32' ? (key: string) => key.toUpperCase() === name.toUpperCase() : undefined
    for (const key of same ? [...result.keys()].filter(same) : []) result.delete(key)
    result.set(name, value)
  }
  return Object.fromEntries([...result].filter((entry): entry is [string, string] => entry[1] !== undefined))
}
