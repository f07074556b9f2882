/** Numbers stay texts, so that no date or build number is too long for them. */
export interface ParsedSemVer {
  /** Without the "v" that may come before it. */
  version: string
  major: string
  minor: string
  patch: string
  prerelease: string[]
  build: string[]
}

const NUMBER = '0|[1-9]\\d*'
const WORD = `${NUMBER}|\\d*[A-Za-z-][\\dA-Za-z-]*`
const SEMVER = new RegExp(
  `^(${NUMBER})\\.(${NUMBER})\\.(${NUMBER})(?:-((?:${WORD})(?:\\.(?:${WORD}))*))?(?:\\+([\\dA-Za-z-]+(?:\\.[\\dA-Za-z-]+)*))?$`,
)

/** Semantic Versioning 2.0.0, over the whole text. */
export function parseSemVer(input: string): ParsedSemVer | null {
  const version = input.replace(/^v/, '')
  const found = SEMVER.exec(version)
  if (!found) return null
  const [, major = '', minor = '', patch = '', prerelease, build] = found
  return { version, major, minor, patch, prerelease: prerelease?.split('.') ?? [], build: build?.split('.') ?? [] }
}

/** Written as releases are named, and meant for everybody. */
export function isStableVersion(text: string): boolean {
  const parsed = parseSemVer(text)
  return parsed?.version === text && !parsed.prerelease.length
}

/** Negative when the left one comes first; null when one of them is no version. */
export function compareSemVerVersions(left: string, right: string): number | null {
  const [a, b] = [parseSemVer(left), parseSemVer(right)]
  if (!a || !b) return null
  return (
    compareNumbers(a.major, b.major) ||
    compareNumbers(a.minor, b.minor) ||
    compareNumbers(a.patch, b.patch) ||
    comparePrereleases(a.prerelease, b.prerelease)
  )
}

function comparePrereleases(left: string[], right: string[]): number {
  // The release itself comes after everything that led to it.
  if (!left.length || !right.length) return right.length - left.length
  for (const [index, word] of left.entries()) {
    const other = right[index]
    if (other === undefined) return 1
    const order = compareWords(word, other)
    if (order) return order
  }
  return left.length - right.length
}

function compareWords(left: string, right: string): number {
  const [isNumber, isOtherNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)]
  if (isNumber && isOtherNumber) return compareNumbers(left, right)
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1
  return compareTexts(left, right)
}

function compareNumbers(left: string, right: string): number {
  return left.length - right.length || compareTexts(left, right)
}

function compareTexts(left: string, right: string): number {
  return left < right ? -1 : Number(left > right)
}
