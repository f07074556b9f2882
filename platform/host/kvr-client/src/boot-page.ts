/** What the index page shows until the frame is there. */
const card = () => document.querySelector('[data-kvr-boot]')

export function closeBootPage(): void {
  card()?.remove()
}

/** Says on the boot page why there is no frame. The host's recovery controls look for this very title. */
export function reportOnBootPage(reasons: readonly string[]): void {
  const report = element('section', '', 'kvr-boot-report')
  const title = element('div', 'Failed to load plugins')
  title.role = 'alert'
  const list = element('ul')
  list.id = 'kvr-boot-reasons'
  list.append(...reasons.map((reason) => element('li', reason)))
  const again = element('button', 'Reload')
  again.setAttribute('aria-describedby', list.id)
  again.addEventListener('click', () => location.reload())
  report.append(title, list, again)
  const place = card()?.firstElementChild
  place?.querySelector('.kvr-boot-report, .kvr-boot-progress')?.remove()
  place?.append(report)
  // The keyboard was in a field for early letters, which nobody sees. The card itself shows only after a moment.
  again.focus()
  if (document.activeElement !== again) place?.addEventListener('animationend', () => again.focus(), { once: true })
}

/** The next page starts in the colours that were chosen, or in those of the system. */
export function rememberTheme(): void {
  const root = document.documentElement
  new MutationObserver(() => {
    const source = root.dataset.qzThemeSource
    if (!source) return
    localStorage.setItem('kvr.theme.source', source)
    dispatchEvent(new CustomEvent('kvr-stored', { detail: 'kvr.theme.source' }))
  }).observe(root, { attributeFilter: ['data-qz-theme-source'] })
}

function element(name: string, text = '', className = ''): HTMLElement {
  return Object.assign(document.createElement(name), { textContent: text, className })
}
