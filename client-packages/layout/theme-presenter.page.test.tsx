/*
 * Runs a presenter through its whole life on the real document: a dark theme, a light one in its
 * place, then disposal. The state recorded at the start is what the end is compared with.
 */
import type { ThemeSnapshot } from '@kestrove-ai/kvr-client-ui-theme/client'
import { expect, test } from 'vitest'
import { ThemePresenter } from './theme-presenter.ts'

const theme = (colorScheme: 'light' | 'dark', tokens: Record<string, string>): ThemeSnapshot => ({
  preference: colorScheme,
  active: { colorScheme, tokens },
  fontSizes: { text: 15, code: 13, terminal: 13 },
  fontFamilies: { text: '', code: 'Mono', terminal: '' },
})

test('a theme takes the place of the one before and leaves nothing behind', () => {
  const { documentElement: root, body, head } = document
  // Only the opening tag of the root is taken, since its full HTML would include everything in the
  // page.
  const before = [root.outerHTML.match(/<html[^>]*>/)![0], body.getAttribute('style') ?? '']
  const presenter = new ThemePresenter()
  presenter.apply(theme('dark', { '--a': 'red', '--b': 'blue' }))
  expect(body.hasAttribute('data-qz-dark-theme')).toBe(true)
  // `--a` is missing here on purpose: it must vanish, while `--b` goes from blue to green.
  presenter.apply(theme('light', { '--b': 'green' }))

  const value = (name: string) => body.style.getPropertyValue(name)
  expect(
    ['--a', '--b', '--kvr-content-font-size', '--kvr-font-family-code', '--kvr-font-family-text'].map(value),
  ).toEqual(['', 'green', '15px', 'Mono', ''])
  expect([root.style.colorScheme, root.dataset.qzThemeSource]).toEqual(['light', 'light'])
  expect(body.hasAttribute('data-qz-dark-theme')).toBe(false)

  presenter.dispose()
  expect(head.querySelector('meta[name=theme-color]')).toBeNull()
  // Removing the last inline property can leave an empty `style` attribute on the root, which is
  // not counted as a difference.
  expect([root.outerHTML.match(/<html[^>]*>/)![0].replace(' style=""', ''), body.getAttribute('style') ?? '']).toEqual(
    before,
  )
})
