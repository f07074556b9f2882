import { expect, test } from 'vitest'
import { desktopRendererUrl } from './shell-spec.ts'

test('the window loads the authenticated address, with the mode and platform of this start', () => {
  const authenticate = (url: string) => `${url}?token=t&kvr-desktop-mode=old`
  expect(desktopRendererUrl(80, 'compatibility', 'linux', authenticate)).toBe(
    'http://127.0.0.1/?token=t&kvr-desktop-mode=compatibility&kvr-desktop-platform=linux',
  )
  expect(() => desktopRendererUrl(undefined, 'compatibility', 'linux')).toThrow(
    'desktop renderer requires a bound Web listener',
  )
})
