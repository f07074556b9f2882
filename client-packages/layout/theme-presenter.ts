/*
 * Writes a theme snapshot as inline variables on the body and as attributes on body and root, and
 * matches the browser's theme colour to the result. `apply` may run any number of times, each run
 * replacing the variables of the one before; `dispose` takes everything away again.
 */
import type { ThemeSnapshot } from '@kestrove-ai/kvr-client-ui-theme/client'

/** Writes the theme to the document, where every style sheet finds it. */
export class ThemePresenter {
  readonly #color = Object.assign(document.createElement('meta'), { name: 'theme-color' })
  #written: string[] = []

  apply({ preference, active, fontSizes, fontFamilies }: ThemeSnapshot): void {
    const root = document.documentElement
    const { body } = document
    root.style.colorScheme = active.colorScheme
    root.dataset.qzThemeSource = preference === 'system' ? 'system' : active.colorScheme
    body.toggleAttribute('data-qz-dark-theme', active.colorScheme === 'dark')
    // Without this, a token that the new theme lacks would keep the value of the old one.
    this.#clear()
    // The tokens come first, so a token with one of the names below is overridden.
    const variables = {
      ...active.tokens,
      '--kvr-content-font-size': `${fontSizes.text}px`,
      '--kvr-code-font-size': `${fontSizes.code}px`,
      '--kvr-terminal-font-size': `${fontSizes.terminal}px`,
      '--kvr-font-family-text': fontFamilies.text,
      '--kvr-font-family-code': fontFamilies.code,
      '--kvr-font-family-terminal': fontFamilies.terminal,
    }
    for (const [name, value] of Object.entries(variables)) {
      // An empty value leaves the variable unset, so that a fallback in `var()` can apply.
      if (!value) continue
      body.style.setProperty(name, value)
      this.#written.push(name)
    }
    if (!this.#color.isConnected) document.head.append(this.#color)
    // Read last, because the computed background can depend on the variables and attributes set
    // above.
    this.#color.content = getComputedStyle(body).backgroundColor
  }

  dispose(): void {
    this.#clear()
    this.#color.remove()
    document.documentElement.style.removeProperty('color-scheme')
    delete document.documentElement.dataset.qzThemeSource
    document.body.removeAttribute('data-qz-dark-theme')
  }

  #clear(): void {
    for (const name of this.#written) document.body.style.removeProperty(name)
    this.#written = []
  }
}
