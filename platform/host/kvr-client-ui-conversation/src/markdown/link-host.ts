/**
 * What a reader takes for the name of a site: with a protocol, a name with dots that ends in letters, an address of
 * numbers, or a machine of his own network.
 */
const SITE =
  /[a-z]+:\/\/([^\s/?#]+)|((?:(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}|\d+(?:\.\d+){3}|\[[\da-f:]+\]|localhost)(?::\d+)?|[\p{L}-][\p{L}\p{N}-]*:\d{2,5})(?![\p{L}\p{N}])/giu

/** Chinese names look like no others, but for a sign that passes for a slash. */
const CHINESE = /^(?!.*丿)[\p{sc=Han}a-z\d.:-]+$/u

/** Where a link really leads, if its text names another site. */
export function hostBeside(text: string, address: string): string | undefined {
  const { host, pathname, protocol, username } = new URL(address)
  // Dots and letters come in many forms, and some signs are not seen at all.
  const seen = text
    .normalize('NFKC')
    .replace(/[\p{C}\p{Default_Ignorable_Code_Point}]/gu, '')
    .replaceAll('。', '.')
    .trim()
  // Foreign letters can look like those of another site.
  const isPlain = !username && !host.includes('xn--')
  if (isPlain && [seen, `https://${seen}`].some((whole) => URL.parse(whole)?.href === address)) return undefined
  const place = protocol === 'mailto:' ? pathname : host
  const real = plain(place.split('@').at(-1)!)
  const named = [...seen.matchAll(SITE)].map(([, full, short]) => plain(full ?? short!))
  return named.some((name) => name !== real) ? place : undefined
}

/** As an address has it, so that both can be compared. */
function plain(host: string): string {
  const name = host.toLowerCase()
  const same = (CHINESE.test(name) && URL.parse(`https://${name}`)?.host) || name
  return same.replace(/^www\./, '').replace(/:(?:80|443)$/, '')
}
