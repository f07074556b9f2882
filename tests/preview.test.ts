/*
 * Lays an iframe of a small local site over the conversation surface of a running desktop, then
 * has the page's own capture function take a picture of that area. The work happens in one script
 * that runs inside the page, so the site's origin is written into its text.
 */
import { expect, test, vi } from 'vitest'
import { startSite } from '../src/browser/test-site.ts'
import { machine } from './desktop.ts'

const site = startSite({ '/': '<h1>Tea</h1>' })

test('nothing of the window stands in the way of a picture of a site that is previewed over the conversation', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  // Each attempt first removes the frame of the attempt before, so frames never pile up. The
  // picture is asked for only after the frame's load event.
  const capture = `(async () => {
    document.querySelector('[data-sidebar-collapsed] .kvr-sidebar-head button')?.click()
    document.querySelector('.kvrVisualEditorFrame')?.remove()
    const preview = Object.assign(document.createElement('iframe'), {
      className: 'kvrVisualEditorFrame',
      name: 'kvr-visual-editor',
      src: '${site.origin}',
      style: 'position: absolute; inset: 0; z-index: 1; width: 100%; height: 100%; border: 0; background: white',
    })
    preview.dataset.visualCaptureId = 'id'
    const surface = document.querySelector('.kvrDesktopConversationSurface')
    surface.style.position = 'relative'
    surface.append(preview)
    await new Promise((resolve) => preview.addEventListener('load', resolve))
    const rect = { x: 0, y: 0, width: preview.clientWidth, height: preview.clientHeight }
    return kvrDesktopPreviewCapture.capture({ id: 'id', origin: '${site.origin}', route: '/', rect, masks: [] })
  })()`
  const picture = () => desktop.run(({ page }, script) => page()!.runScript(script), capture)
  await vi.waitFor(async () => expect(await picture()).toMatchObject({ ok: true }))
})
