import { expect, test } from 'vitest'
import { DesktopAgentBrowserRuntime } from '../browser/agent-browser.ts'
import { createDesktopBrowserService } from './desktop-browser-service.ts'

const agentBrowser = new DesktopAgentBrowserRuntime(() => undefined)

test('browser packages open web pages and folders, and nothing else', async () => {
  const opened: string[] = []
  const system = {
    openExternal: async (url: string) => void opened.push(url),
    openPath: async (folder: string) => (folder === '/extension' ? '' : 'There is no such folder'),
  }
  const browser = createDesktopBrowserService({ agentBrowser }, system)
  await browser.openBrowserExternal('https://example.com/a')
  for (const url of ['http://example.com/', 'file:///etc/passwd', 'javascript:1']) {
    await expect(browser.openBrowserExternal(url)).rejects.toThrow('BROWSER_INVALID_URL')
  }
  await expect(browser.openBrowserExternal('nonsense')).rejects.toThrow()
  expect(opened).toEqual(['https://example.com/a'])
  await browser.openBrowserFolder('/extension')
  await expect(browser.openBrowserFolder('/gone')).rejects.toThrow('BROWSER_EXTENSION_FOLDER_UNAVAILABLE')
})

test('the browser that was asked for is started, where that can be told', async () => {
  const started: string[] = []
  const recover = async () => void started.push('any')
  const recoverForProvider = async (provider: string) => void started.push(provider)
  for (const tabwrightBootstrap of [{ recover, recoverForProvider }, { recover }])
    await createDesktopBrowserService({ agentBrowser, tabwrightBootstrap }).launchBrowser('edge')
  expect(started).toEqual(['edge', 'any'])
  await expect(createDesktopBrowserService({ agentBrowser }).launchBrowser('edge')).rejects.toThrow(
    'BROWSER_LAUNCH_UNAVAILABLE',
  )
})
