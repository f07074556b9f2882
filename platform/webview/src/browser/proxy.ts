const ON_THIS_MACHINE = /:\/\/(?:localhost|127\.[\d.]+|\[::1\])(?::\d+)?$/

/**
 * The proxy that the environment names, for a browser that on many desktops asks nothing but their settings.
 * Without one those hold. A name and password can't be handed over.
 */
export function proxySwitches(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  const read = (name: string) => environment[name]?.trim() || environment[name.toUpperCase()]?.trim()
  const servers = ['http', 'https'].flatMap((scheme) => {
    const named = read(`${scheme}_proxy`) || read('all_proxy') || ''
    const url = URL.parse(named.includes('://') ? named : `http://${named}`)
    return url?.host ? [`${scheme}=${url.protocol}//${url.host}`] : []
  })
  // Windows and macOS know such a proxy too, and also when it has ended.
  if (platform !== 'linux' && servers.every((server) => ON_THIS_MACHINE.test(server))) return []
  if (!servers.length) return []
  const direct = (read('no_proxy') || '').split(/[\s,]+/).filter(Boolean)
  // A name also means what lies below it.
  const bypass = direct.flatMap((entry) => (/^[a-z\d][^/]*$/i.test(entry) ? [entry, `*.${entry}`] : [entry]))
  return [`--proxy-server=${servers.join(';')}`, `--proxy-bypass-list=${bypass.join(';')}`]
}
