/** The page's own, whatever the browser speaks, as it is written where the user lives. */
export function language(): string {
  const { lang } = document.documentElement
  // All Chinese texts have simplified characters.
  const regional = lang !== 'zh' && navigator.languages.find((tag) => tag.startsWith(`${lang}-`))
  return regional || lang || 'en'
}

/** Of a text that comes from others, where it is plainly not the page's own, so that it is read with the right voice. */
export function languageOf(text: string): string | undefined {
  const { lang } = document.documentElement
  return /\p{Script=Han}/u.test(text) && !/^(?:zh|ja)/.test(lang) ? 'zh-CN' : undefined
}
