/** What ends the check of a packed build. */
export function smokeFailure(text: string, cause?: unknown): Error {
  return new Error(`kvr-plugin-desktop: packaged runtime smoke ${text}`, { cause })
}

/** Loads a module that must export these functions. Whatever is wrong with it fails with `failure`, and says why. */
export async function importWith(
  specifier: string,
  functions: readonly string[],
  failure: (cause?: unknown) => Error,
): Promise<Record<string, any>> {
  const module = await import(specifier).catch((cause) => {
    throw failure(cause)
  })
  if (!functions.every((name) => typeof module[name] === 'function')) throw failure()
  return module
}
