/** What a control does and to what, with the colon of the page's language: a list has the same button in each row. */
export function named(what: string, name: string): string {
  const { lang } = document.documentElement
  if (/^(?:zh|ja)/.test(lang)) return `${what}：${name}`
  return lang.startsWith('fr') ? `${what}\u00a0: ${name}` : `${what}: ${name}`
}
