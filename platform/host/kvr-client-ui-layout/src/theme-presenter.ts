/*
 * Carries a theme over to the document: colour scheme and attributes on the root and body, tokens
 * and fonts as inline properties of the body, and the browser's theme colour in a meta tag. Each
 * apply replaces what the one before wrote, and dispose takes it all away.
 */
import type { ThemeSnapshot } from '@kestrove-ai/kvr-client-ui-theme/client'

/** Writes the theme to the document, where every style sheet finds it. */
export function presentTheme(first: ThemeSnapshot): { apply: (theme: ThemeSnapshot) => void; dispose: () => void } {
  const root = document.documentElement
  const { body } = document
  const color = document.head.appendChild(document.createElement('meta'))
  color.name = 'theme-color'
  // Names of the properties set last, so that clear removes those and no other inline styles.
  let written: string[] = []

  const clear = () => {
    for (const name of written) body.style.removeProperty(name)
    written = []
  }
  const apply = ({ preference, active, fontSizes, fontFamilies }: ThemeSnapshot) => {
    root.style.colorScheme = active.colorScheme
    root.dataset.qzThemeSource = preference === 'system' ? 'system' : active.colorScheme
    body.toggleAttribute('data-qz-dark-theme', active.colorScheme === 'dark')
    const sizes = { content: fontSizes.text, code: fontSizes.code, terminal: fontSizes.terminal }
    const variables = {
      ...active.tokens,
      ...Object.fromEntries(Object.entries(sizes).map(([use, size]) => [`--kvr-${use}-font-size`, `${size}px`])),
      ...Object.fromEntries(Object.entries(fontFamilies).map(([use, name]) => [`--kvr-font-family-${use}`, name])),
    }
    // Without this, a token that the new theme lacks would keep its old value.
    clear()
    for (const [name, value] of Object.entries(variables)) {
      if (!value) continue
      body.style.setProperty(name, value)
      written.push(name)
    }
    // Read last, because the computed background depends on the properties just written.
    color.content = getComputedStyle(body).backgroundColor
  }

  apply(first)
  return {
    apply,
    dispose() {
      clear()
      color.remove()
      root.style.removeProperty('color-scheme')
      delete root.dataset.qzThemeSource
      body.removeAttribute('data-qz-dark-theme')
    },
  }
}
