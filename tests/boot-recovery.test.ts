/*
 * Opens the application's page in a Chromium of its own with the plugin scripts blocked, then goes
 * through the recovery panel until the application ends for a restart with another profile. The
 * page is judged by what it shows, the desktop process by its exit code and output.
 */
import { chromium } from 'playwright'
import { expect, onTestFinished, test } from 'vitest'
import { machine } from './desktop.ts'

test('a page whose plugins cannot be loaded offers ways out, such as another profile', async () => {
  const desktop = await machine().start()
  await desktop.healthy()
  // The profile has to exist before the panel can offer it for the switch.
  const url = await desktop.run(({ ctx }) => {
    ctx.get('desktopProfiles')!.create('work')
    return ctx.connection.authenticatedUrl(`${ctx.webServer.origin}/`)
  })
  // Chromium refuses to run as root with its sandbox on, hence the flag for user id 0.
  const browser = await chromium.launch({
    executablePath: process.env.KVR_CHROMIUM ?? '/usr/bin/chromium',
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  // `page.js` gets through, so the page itself still runs while other scripts fail to load.
  const isPlugin = ({ pathname }: URL) => pathname.endsWith('.js') && !pathname.endsWith('/page.js')
  await page.route(isPlugin, (route) => route.abort())
  await page.goto(url)
  expect(await page.textContent('[data-kvr-boot] > * > *')).toBe('velquarin')

  const panel = page.getByRole('region', { name: 'Velquarin recovery' })
  const press = (label: string) => panel.getByRole('button', { name: label }).press('Enter')
  await press('Run Rollback')
  const confirm = panel.getByRole('button', { name: 'Restore and Restart' })
  await confirm.waitFor()
  await press('Cancel')
  expect(await confirm.isVisible()).toBe(false)

  // Holds the export's answer back until the restart has been announced.
  const exported = Promise.withResolvers<void>()
  await page.route('**/diagnostics/export', async (route) => {
    await exported.promise
    await route.fulfill({ body: '{}' })
  })
  await press('Export Diagnostics')
  await panel.getByRole('combobox').selectOption('work')
  await press('Switch and Restart')
  const restarting = panel.getByRole('status').getByText('Velquarin is restarting')
  await restarting.waitFor()
  // What ends now changes nothing any more.
  const answered = page.waitForResponse('**/diagnostics/export')
  exported.resolve()
  await (await answered).finished()
  // One timer's turn in the page lets the late answer take effect before the panel is looked at.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
  expect(await restarting.isVisible()).toBe(true)
  expect(await panel.getByRole('button', { name: 'Export Diagnostics' }).isDisabled()).toBe(true)
  expect(await desktop.exited).toBe(0)
  await desktop.ended
  expect(desktop.output()).toContain('"profile":"work"')
})
