import { isReadableLabel } from '@kestrove-ai/kvr-api-remotes'

/** An address as people write it: what a browser needs in its place can't be read by anybody. */
export function readableAddress(address: string): string {
  const url = URL.parse(address)
  if (!url) return address
  const host = url.hostname.split('.').map(readableLabel).join('.')
  const rest = address.slice(address.indexOf(url.hostname) + url.hostname.length)
  return `${address.slice(0, address.indexOf(url.hostname))}${host}${readablePath(rest)}`
}

/** What is invisible, or looks like a blank, stays as it is written; so does what no text was made of. */
function readablePath(path: string): string {
  return path.replace(/(?:%[89a-f][\da-f])+/gi, (codes) => {
    try {
      const text = decodeURIComponent(codes)
      return /[\p{C}\p{Z}\p{M}\p{Default_Ignorable_Code_Point}]/u.test(text) ? codes : text
    } catch {
      return codes
    }
  })
}

function readableLabel(label: string): string {
  if (!label.startsWith('xn--')) return label
  const text = fromPunycode(label.slice(4))
  return text !== undefined && isReadableLabel(text) ? text : label
}

/** RFC 3492. Letters that Latin lacks are kept as distances, after those that it has. */
function fromPunycode(code: string): string | undefined {
  const end = code.lastIndexOf('-')
  const letters = [...code.slice(0, Math.max(0, end))]
  let point = 128
  let place = 0
  let bias = 72
  for (let at = end + 1; at < code.length; ) {
    const before = place
    for (let weight = 1, step = 36; ; step += 36) {
      const digit = Number.parseInt(code[at] ?? '', 36)
      if (Number.isNaN(digit)) return undefined
      at += 1
      // "a" is 0 and "0" is 26, where other numbers begin with "0".
      const value = digit < 10 ? digit + 26 : digit - 10
      place += value * weight
      const limit = Math.min(26, Math.max(1, step - bias))
      if (value < limit) break
      weight *= 36 - limit
    }
    const count = letters.length + 1
    bias = adapted(place - before, count, before === 0)
    point += Math.floor(place / count)
    place %= count
    if (point > 0x10ffff) return undefined
    letters.splice(place, 0, String.fromCodePoint(point))
    place += 1
  }
  return letters.join('')
}

function adapted(distance: number, count: number, isFirst: boolean): number {
  let rest = Math.floor(distance / (isFirst ? 700 : 2))
  rest += Math.floor(rest / count)
  let steps = 0
  for (; rest > 455; steps += 36) rest = Math.floor(rest / 35)
  return steps + Math.floor((36 * rest) / (rest + 38))
}
