/*
 * Holds the launcher's `provideChromium` and the webview's `findChromium` to the same answers, on
 * a search path of one folder with two small shell scripts. `chromium-browser` is looked for
 * first, so `google-chrome` wins only because the other's text leads to `/snap/bin/`.
 */
import { chmodSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { findChromium } from '../platform/webview/src/browser/find.ts'
import { testFolder } from '../src/common/test-folder.ts'
// @ts-expect-error: it runs before there is a compiler.
import { provideChromium } from './chromium.mjs'

test.skipIf(process.platform === 'win32')('a Chromium that is a Snap makes way for any other browser', () => {
  const folder = testFolder({
    'chromium-browser': '#!/bin/sh\nexec /snap/bin/chromium "$@"\n',
    'google-chrome': '#!/bin/sh\nexec /opt/google/chrome/chrome "$@"\n',
  })
  for (const name of ['chromium-browser', 'google-chrome']) chmodSync(path.join(folder, name), 0o755)
  vi.stubEnv('PATH', folder)
  vi.stubEnv('KVR_CHROMIUM', '')
  expect([findChromium(), provideChromium()]).toEqual(Array(2).fill(path.join(folder, 'google-chrome')))
  const named = path.join(folder, 'chromium-browser')
  // A browser named in the setting is taken even if it is a Snap.
  vi.stubEnv('KVR_CHROMIUM', named)
  expect([findChromium(), provideChromium()]).toEqual([named, named])
  vi.unstubAllEnvs()
})
