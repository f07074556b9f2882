/*
 * Builds the page for an awkward name, runs its front matter as plain JavaScript, and requests the
 * help link from the started services.
 */
import { startServices } from 'velquarin-services'
import { expect, onTestFinished, test, vi } from 'vitest'
import { desktopLocalSiteHomepage } from './homepage.ts'

test('the first page of a site bears any name, and leads to help that is there', async () => {
  const services = await startServices()
  vi.stubEnv('VELQUARIN_BASE_URL', services.url)
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await services.close()
  })
  const name = `a---b ----- 'x' {y} \${z}`
  // Three dashes left unescaped in the name would shift these parts.
  const [, frontMatter, page] = desktopLocalSiteHomepage(name).split('---')
  const { title, helpUrl } = new Function(`${frontMatter}; return { title, helpUrl }`)()
  expect(title).toBe(name)
  expect(page).toContain('「{title}」')
  expect((await fetch(helpUrl)).status).toBe(200)
})
