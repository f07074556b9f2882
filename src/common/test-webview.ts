import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app, createWindow } from 'desktop-webview'
import { afterAll, beforeAll } from 'vitest'

/** Gives a test file a browser of its own, which lives as long as its first window: the one that is never closed. */
export function startWebview(): void {
  const folder = mkdtempSync(path.join(tmpdir(), 'velquarin-webview-'))
  beforeAll(() => {
    app.setPath('userData', folder)
    createWindow()
  })
  afterAll(async () => {
    // The test runner refuses to end its process, so only the browser ends.
    await app.exit().catch(() => undefined)
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  })
}
