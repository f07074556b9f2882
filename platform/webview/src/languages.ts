/** What the user reads, the favourite first. On Linux the environment says it: looking it up would delay every start. */
export function preferredLanguages(): string[] {
  if (process.platform !== 'linux') return [Intl.DateTimeFormat().resolvedOptions().locale]
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env
  const listed = `${LANGUAGE ?? ''}:${LC_ALL || LC_MESSAGES || LANG || ''}`.split(':').flatMap((name) => {
    const [, language, region] = /^([a-z]{2,3})(?![a-z])(?:_([A-Z]{2}))?/.exec(name) ?? []
    return language ? [region ? `${language}-${region}` : language] : []
  })
  return listed.length ? [...new Set(listed)] : ['en-US']
}
