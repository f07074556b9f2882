interface Publication {
  name: string
  value: unknown
  before: unknown
}

/** Oldest first. */
const publications: Publication[] = []

/**
 * Makes the value a global of the page. When it goes, what stood there before is back, unless somebody else has put
 * something in its place.
 */
export function publishGlobal<Name extends keyof typeof globalThis>(
  name: Name,
  value: (typeof globalThis)[Name],
): () => void {
  const page = globalThis as Record<string, unknown>
  const publication: Publication = { name, value, before: page[name] }
  publications.push(publication)
  page[name] = value
  return () => {
    const at = publications.indexOf(publication)
    if (at < 0) return
    publications.splice(at, 1)
    // Values that came later must not bring it back.
    for (const later of publications) {
      if (later.name === name && later.before === value) later.before = publication.before
    }
    if (page[name] !== value) return
    if (publication.before === undefined) delete page[name]
    else page[name] = publication.before
  }
}
