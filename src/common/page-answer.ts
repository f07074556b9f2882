export interface PageAnswer {
  name: string
  query: readonly (readonly [key: string, value: string])[]
}

/**
 * A native page can't call the main process: it answers by the address that it turns to, which is `scheme`, a name
 * and perhaps a query. An address with anything more is no answer.
 */
export function readPageAnswer(address: string, scheme: string): PageAnswer | undefined {
  const url = URL.parse(address)
  if (url?.protocol !== scheme || !url.host) return
  if (url.username || url.password || url.port || url.pathname || url.hash) return
  return { name: url.host, query: [...url.searchParams] }
}
