import css from './desktop-settings.css?inline'

const STYLE_ID = 'kvr-desktop-settings-styles'

/** One style sheet at a time: a page module that is renewed may come before the old one has gone. */
export function installDesktopSettingsStyles(): () => void {
  if (typeof document === 'undefined') return () => undefined
  document.getElementById(STYLE_ID)?.remove()
  const style = Object.assign(document.createElement('style'), { id: STYLE_ID, textContent: css })
  style.dataset.plugin = 'kvr-plugin-desktop'
  document.head.append(style)
  return () => style.remove()
}
