import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { findChromium } from './browser/find.ts'
import { app } from './index.ts'
import { endBrowsers } from './runtime.ts'
import type { XConnection } from './x11/connection.ts'
import { connectToDisplay } from './x11/connection.ts'

/** Xvfb is a screen that nobody has to look at. */
export const hasDisplay = existsSync('/usr/bin/Xvfb')

/** Gives a test file a screen, a browser and a folder of its own. */
export async function startDisplay(): Promise<{ x: XConnection; folder: string; end(): Promise<void> }> {
  const folder = mkdtempSync(path.join(tmpdir(), 'webview-display-'))
  const display = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', '2560x1800x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const [number] = await once(display.stdout!, 'data')
  process.env.DISPLAY = `:${String(number).trim()}`
  // Twice as dense as usual, so that nobody mixes up the pixels of the display and those of the page.
  const dense = path.join(folder, 'chromium')
  writeFileSync(dense, `#!/bin/sh\nexec "${findChromium()}" --force-device-scale-factor=2 "$@"\n`, { mode: 0o755 })
  process.env.KVR_CHROMIUM = dense
  const ignore = () => undefined
  const x = await connectToDisplay(process.env.DISPLAY, ignore, ignore)
  app.setPath('userData', folder)
  app.on('windowsClosed', ignore)
  return {
    x,
    folder,
    end: async () => {
      await endBrowsers()
      x.close()
      display.kill()
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    },
  }
}
