/** The page's own, whatever the browser speaks, as it is written where the user lives. */
export function language(): string {
  const { lang } = document.documentElement
  // All Chinese texts have simplified characters.
  const regional = lang !== 'zh' && navigator.languages.find((tag) => tag.startsWith(`${lang}-`))
  return regional || lang || 'en'
}
