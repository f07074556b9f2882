/**
 * Puts a directory first on the search path of an environment. The answer takes it out again and, when
 * nobody changed the path since, leaves every variable as it was.
 */
export function installPathDirectory(
  environment: NodeJS.ProcessEnv,
  directory: string,
  platform: NodeJS.Platform,
): () => void {
  const windows = platform === 'win32'
  const delimiter = windows ? ';' : ':'
  // Windows compares without regard to case or one pair of enclosing quotes, so `"c:\OWN"` equals
  // `C:\own`. Elsewhere the text must be the same.
  const comparable = (component: string) => (windows ? component.replace(/^"(.*)"$/, '$1').toLowerCase() : component)
  const isDirectory = (component: string) => comparable(component) === comparable(directory)
  const pathEntries = () =>
    Object.entries(environment).filter(([key]) => (windows ? key.toUpperCase() : key) === 'PATH')

  const inherited = pathEntries()
  // The first spelling with a value gives both name and text: from PATH undefined and path `C:\a`,
  // the result goes under `path`.
  const [key, current = ''] = inherited.find(([, value]) => value !== undefined) ?? ['PATH']
  // An entry that was there before is not ours, so the answer must not take it out.
  if (current.split(delimiter).some(isDirectory)) return () => {}

  const installed = current ? `${directory}${delimiter}${current}` : directory
  for (const [name] of inherited) delete environment[name]
  environment[key] = installed

  let disposed = false
  return () => {
    if (disposed) return
    disposed = true
    const now = pathEntries()
    // An untouched path gets the saved entries back, undefined ones included. After a change only
    // our component goes: `/other:/own:/a` becomes `/other:/a`.
    if (now.length === 1 && now[0]![0] === key && now[0]![1] === installed) {
      delete environment[key]
      Object.assign(environment, Object.fromEntries(inherited))
      return
    }
    for (const [name, value] of now) {
      if (value === undefined) continue
      const components = value.split(delimiter)
      const kept = components.filter((component) => !isDirectory(component))
      if (kept.length < components.length) environment[name] = kept.join(delimiter)
    }
  }
}
