import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import type { WatchedProcessOptions } from '../../common/watched-process.ts'
import type { TabwrightBootstrapOptions } from './browser-bootstrap-desktop.ts'
import { createDesktopTabwrightBootstrap, openChromeExtensions } from './browser-bootstrap-desktop.ts'
import type { TabwrightProbe } from './tabwright.ts'

const CHROME = '/Applications/Google Chrome.app'
const PROGRAMS = 'C:\\Program Files'
const WINDOWS_CHROME = `${PROGRAMS}\\Google\\Chrome\\Application\\chrome.exe`
const WINDOWS_EDGE = `${PROGRAMS}\\Microsoft\\Edge\\Application\\msedge.exe`

/** A system on which these files lie, and whose list of processes reads so. */
function systemWith(files: string[], listing = '') {
  const started: string[][] = []
  const listed: string[][] = []
  return {
    started,
    listed,
    exists: (file: string) => files.includes(file),
    spawn(command: string, args: string[]) {
      started.push([command, ...args])
      return spawn(process.execPath, ['-e', ''], { stdio: 'ignore' })
    },
    async run(command: string, args: string[], _options: WatchedProcessOptions) {
      listed.push([command, ...args])
      return { exitCode: 0, signal: null, stdout: listing, stderr: '' }
    },
  }
}

/** A tool that finds these browsers as soon as one has been started. */
function toolBeside(system: ReturnType<typeof systemWith>, browser_name = 'Google Chrome', before: object[] = []) {
  return {
    async probe(): Promise<TabwrightProbe> {
      const browsers = (system.started.length ? [{ browser_name }] : before) as TabwrightProbe['browsers']
      return { availability: browsers.length ? 'READY' : 'BROWSER_NOT_CONNECTED', reason: '', browsers }
    },
  }
}

const mac = { platform: 'darwin', environment: { HOME: '/Users/me' } } as const
const windows = { platform: 'win32', environment: { ProgramFiles: PROGRAMS, ProgramW6432: PROGRAMS } } as const

test.for<[string, Partial<TabwrightBootstrapOptions>, string[], string[] | undefined]>([
  ['the default', { ...mac, getDefaultBrowserPath: async () => CHROME }, [CHROME], ['/usr/bin/open', '-a', CHROME]],
  ['no other default', { ...mac, getDefaultBrowserPath: async () => '/Applications/Safari.app' }, [CHROME], undefined],
  ['nothing untrusted', { ...mac, browserPath: '/tmp/Google Chrome.app' }, ['/tmp/Google Chrome.app'], undefined],
  ['the wanted one', { ...mac, browser: 'Chrome' }, [CHROME], ['/usr/bin/open', '-a', CHROME]],
  ['not another than the wanted one', { ...mac, browser: 'edge', browserPath: CHROME }, [CHROME], undefined],
  ['not one that has no name', { ...mac, environment: { TABWRIGHT_BROWSER: '' } }, [CHROME], undefined],
  ['the installed one', { ...windows, browser: 'chrome' }, [WINDOWS_CHROME], [WINDOWS_CHROME]],
  [
    'the default on Windows',
    { ...windows, getDefaultBrowserPath: async () => WINDOWS_CHROME },
    [WINDOWS_CHROME],
    [WINDOWS_CHROME],
  ],
  ['no path within another', { ...windows, browserPath: 'bin\\chrome.exe' }, ['bin\\chrome.exe'], undefined],
  [
    'the one on the search path',
    { platform: 'win32', browserPath: 'chrome.exe', environment: { Path: ' "D:\\Web" ' } },
    ['D:\\Web\\chrome.exe'],
    ['D:\\Web\\chrome.exe'],
  ],
  ['nothing when nothing is chosen', windows, [WINDOWS_CHROME], undefined],
])('%s is started', async ([, options, files, started]) => {
  const system = systemWith(files)
  const bootstrap = createDesktopTabwrightBootstrap({
    platform: 'darwin',
    tabwright: toolBeside(system),
    system,
    ...options,
  })
  const result = await bootstrap!.recover()
  expect(result.status).toBe(started ? 'READY' : 'NO_SUPPORTED_BROWSER')
  expect(system.started).toEqual(started ? [started] : [])
})

test('a browser that is open already is not started again', async () => {
  const onMac = systemWith([CHROME], `/sbin/launchd\n${CHROME}/Contents/MacOS/Google Chrome\n`)
  const stop = new AbortController()
  const waiting = createDesktopTabwrightBootstrap({
    ...mac,
    tabwright: toolBeside(onMac),
    system: onMac,
    onStatus: ({ status }) => status === 'EXTENSION_CONNECTING' && stop.abort(),
  })
  expect(await waiting!.recoverForProvider('chrome', stop.signal)).toMatchObject({ status: 'CANCELLED' })
  expect(onMac.started).toEqual([])

  // One without a window counts as closed; by its name alone Windows would take any program for its own.
  const onWindows = systemWith([WINDOWS_CHROME], '0\r\n')
  const tabwright = toolBeside(onWindows)
  await createDesktopTabwrightBootstrap({ ...windows, tabwright, system: onWindows })!.recoverForProvider('chrome')
  expect(onWindows.started).toEqual([[WINDOWS_CHROME]])
  expect(onWindows.listed[0]![0]).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe')
})

test('who asks for a browser gets that one, and shares it with others who ask', async () => {
  const system = systemWith([WINDOWS_CHROME, WINDOWS_EDGE])
  const tabwright = toolBeside(system, 'Microsoft Edge', [{ browser_name: 'Google Chrome' }])
  const bootstrap = createDesktopTabwrightBootstrap({ ...windows, tabwright, system })!
  const results = await Promise.all(['edge', 'edge', 'chrome'].map((browser) => bootstrap.recoverForProvider(browser)))
  expect(results.map(({ status }) => status)).toEqual(['READY', 'READY', 'READY'])
  expect(system.started).toEqual([[WINDOWS_EDGE]])
  expect(createDesktopTabwrightBootstrap({ platform: 'linux', tabwright })).toBeUndefined()
})

test('Chrome shows its extensions, where there is one', async () => {
  const onMac = systemWith([CHROME])
  await openChromeExtensions('darwin', onMac)
  expect(onMac.started).toEqual([['/usr/bin/open', '-a', CHROME, 'chrome://extensions/']])
  for (const platform of ['darwin', 'win32', 'linux'] as const)
    await expect(openChromeExtensions(platform, systemWith([]))).rejects.toThrow('未找到 Google Chrome，请先安装后重试')
})
