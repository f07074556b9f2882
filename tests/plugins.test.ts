/*
 * Starts the desktop several times on the same home folder, because a plugin that is added or
 * switched shows only in the next start. The packages are written by the tests themselves and come
 * in by three ways: `desktopPnpm`, `pluginManager` and the command line. `machine()` gives the
 * folders and `start()` a process on them, and each further start comes after the one before has
 * ended. Where an install breaks something, the tests open the log of installs from outside with
 * `installLog` and take the change back between two starts.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeFiles } from '../src/common/test-folder.ts'
import { DesktopInstallRecoveryStore } from '../src/profiles/backups/protected-install.ts'
import { selectDesktopProfile } from '../src/profiles/profile-selection-state.ts'
import { type Desktop, machine, press } from './desktop.ts'

const GREETING = 'kvr-plugin-greeting'

/** Writes a plugin package into a folder of the user's own. */
function writePlugin(folder: string, apply = `ctx.provide('greeting', 'hello')`): string {
  // The three files depend on each other: the manifest names the patch, the patch names the
  // package, and the package exports `index.js`. By default the plugin offers the service that
  // `greeting` reads; another `apply` makes it fail at the start.
  mkdirSync(folder, { recursive: true })
  const manifest = {
    name: GREETING,
    version: '1.0.0',
    type: 'module',
    exports: './index.js',
    // The host brings it, and no registry has it.
    peerDependencies: { '@kestrove-ai/ravlin': '*' },
    kvr: { bundle: { patch: 'ravlin.patch.yml' } },
  }
  writeFileSync(path.join(folder, 'package.json'), JSON.stringify(manifest))
  writeFileSync(path.join(folder, 'ravlin.patch.yml'), `- insert: [{ id: greeting, name: ${GREETING} }]\n`)
  writeFileSync(path.join(folder, 'index.js'), `export function apply(ctx) { ${apply} }\n`)
  // The form in which a package manager takes a local folder. Callers that pack an archive ignore
  // it and build their own.
  return `file:${folder}`
}

/** Installs the way that a market does: the next start has to prove that the plugin is sound. */
async function install(desktop: Desktop, plugin: string, invokingDir: string) {
  const result = await desktop.run(
    async ({ ctx }, packageName, packageVersion, invokingDir) => {
      // `packageVersion` is the place that the package comes from, such as `file:/home/greeting`,
      // and not a number.
      const recovery = { packageName, packageVersion, receiptId: 'kvr-market:greeting' }
      const operation = await ctx.get('desktopPnpm')!.installPlugin({ invokingDir, recovery })
      let text = ''
      // Collects the output before waiting for the end, so that nothing is lost; it becomes the
      // message when the exit code is not 0.
      for (const stream of [operation.stdout, operation.stderr]) stream.on('data', (data) => (text += data))
      return { ...(await operation.done), text }
    },
    GREETING,
    plugin,
    invokingDir,
  )
  expect(result.exitCode, result.text).toBe(0)
}

/**
 * Opens the log in the test's own process. `userData` and `profileDir` have to be those of the
 * machine under test, or the log would be a different one.
 */
function installLog(userData: string, hostHome: string): DesktopInstallRecoveryStore {
  const profileDir = path.join(hostHome, 'profiles', 'desktop')
  return new DesktopInstallRecoveryStore({ userData, profileName: 'desktop', profileDir, generationId: 'recovery' })
}

/**
 * The word `none` stands for a missing service, so both outcomes can be compared as text.
 */
const greeting = (desktop: Desktop) => desktop.run(({ ctx }) => ctx.get('greeting') ?? 'none')

test('a plugin comes into a profile, is switched off and on, and goes with the profile', async () => {
  const { start, home, hostHome, userData } = machine()
  const plugin = writePlugin(path.join(home, 'greeting'))

  const first = await start()
  await first.healthy()
  await first.run(({ ctx }) => void ctx.get('desktopProfiles')!.create('work'))
  // 143 is 128 plus 15, the number of SIGTERM, as shells count an end by signal.
  expect(await first.stop()).toBe(143)
  // Chosen while no desktop runs; the next start then comes up in `work`.
  selectDesktopProfile(userData, hostHome, 'work')

  const installing = await start()
  await installing.healthy()
  await install(installing, plugin, home)
  // The package is installed, but the running desktop has not loaded it.
  expect(await greeting(installing)).toBe('none')
  await installing.stop()

  // `found` is what a start sees before it makes its own change. The first finds `hello` from the
  // install and switches the plugin off, the second finds `none` and switches it on, and the start
  // after the loop finds `hello` again.
  for (const { enabled, found } of [
    { enabled: false, found: 'hello' },
    { enabled: true, found: 'none' },
  ]) {
    const running = await start()
    await running.healthy()
    expect(await greeting(running)).toBe(found)
    const change = await running.run(
      ({ ctx }, name, on) => ctx.get('pluginManager')!.setBundleEnabled(name, on),
      GREETING,
      enabled,
    )
    expect(change).toMatchObject({ changed: true, application: 'restart' })
    await running.stop()
  }

  // As from a backup that leaves them out, but for the links to them.
  rmSync(path.join(hostHome, 'profiles', 'work', 'node_modules', '.pnpm'), { recursive: true })
  // The links in `node_modules` now lead nowhere, so the greeting can only come back if this start
  // has fetched the packages again.
  const last = await start()
  await last.healthy()
  expect(await greeting(last)).toBe('hello')
  await last.stop()

  // The profile is deleted from within another one, so `work` is not in use at that moment.
  selectDesktopProfile(userData, hostHome, 'desktop')
  const desktop = await start()
  await desktop.healthy()
  await desktop.run(({ ctx }) => ctx.get('desktopProfiles')!.delete('work'))
  expect(existsSync(path.join(hostHome, 'profiles', 'work'))).toBe(false)
  await desktop.stop()
})

test('an update that breaks the start can be taken back whole', async () => {
  const { start, home, hostHome, userData } = machine()
  // Packs the plugin into an archive with a top folder `package`, as npm lays them out. Both
  // archives have the same name and version, so only the file they come from tells them apart.
  const pack = (name: string, apply?: string) => {
    writePlugin(path.join(home, name, 'package'), apply)
    const archive = path.join(home, `${name}.tgz`)
    execFileSync('tar', ['-czf', archive, '-C', path.join(home, name), 'package'])
    return `file:${archive}`
  }
  const first = await start()
  await first.healthy()
  await install(first, pack('sound'), home)
  await first.stop()

  // This start runs with the first install and proves it sound before the second one replaces it.
  const second = await start()
  await second.healthy()
  await install(second, pack('broken', `throw new Error('broken update')`), home)
  await second.stop()

  const failing = await start()
  expect(await failing.exited).toBe(1)
  expect(failing.output()).toContain('broken update')

  const log = installLog(userData, hostHome)
  // The failed start has left its entry in the log; the transaction is read from there, and `!`
  // would make the test fail if there were none.
  await log.restore((await log.read())!.transactionId, 'startup-failed')

  const restored = await start()
  await restored.healthy()
  // Not only is the broken plugin gone: the earlier version is back and works.
  expect(await greeting(restored)).toBe('hello')
  // The notice and the clearing of the log may come after the window is healthy, so both are
  // waited for.
  await vi.waitFor(() => expect(restored.output()).toContain('Plugin installation rolled back'))
  await vi.waitFor(async () => expect(await log.read()).toBeUndefined())
  await restored.stop()
})

test('a plugin that the window has added is verified by the next start, and taken back when it breaks it', async () => {
  const { start, home, hostHome, userData } = machine()
  const manifest = path.join(hostHome, 'profiles', 'desktop', 'package.json')
  const add = (desktop: Desktop, target: string) =>
    desktop.run(({ ctx }, target) => ctx.get('pluginManager')!.install(target), target)
  const first = await start()
  await first.healthy()
  const before = readFileSync(manifest, 'utf8')
  // A package that depends on an archive which does not exist, so its install has to fail halfway.
  const lacking = path.join(home, 'lacking', 'package')
  const dependencies = { nothing: `file:${home}/nothing.tgz` }
  writeFiles(lacking, { 'package.json': { name: 'lacking', version: '1.0.0', dependencies } })
  execFileSync('tar', ['-czf', `${lacking}.tgz`, '-C', path.dirname(lacking), 'package'])
  expect(await add(first, `file:${lacking}.tgz`)).toMatchObject({ application: 'failed' })
  // Compared as text, so even another order or spacing in the manifest would show.
  expect(readFileSync(manifest, 'utf8')).toBe(before)

  const broken = writePlugin(path.join(home, 'broken'), `throw new Error('broken plugin')`)
  // The install itself goes well, because the code of the plugin throws only when the next start
  // runs it.
  expect(await add(first, broken)).toMatchObject({ changed: true, application: 'restart' })
  await first.stop()
  const failing = await start()
  expect(await failing.exited).toBe(1)
  expect(failing.output()).toContain('broken plugin')
  const log = installLog(userData, hostHome)
  await log.restore((await log.read())!.transactionId, 'startup-failed')
  // There was no earlier version to return to, so taking back means that the manifest no longer
  // knows the plugin.
  expect(readFileSync(manifest, 'utf8')).toBe(before)
  await (await start()).healthy()
})

test('an install that dies with the application leaves a question and the profile as it was', async () => {
  const { start, home, hostHome } = machine()
  const profile = path.join(hostHome, 'profiles', 'desktop')
  const first = await start()
  await first.healthy()
  const before = readFileSync(path.join(profile, 'package.json'), 'utf8')

  // A registry that never answers holds the install in its middle.
  const asked = Promise.withResolvers<void>()
  // Notes that a request has come and never responds, so the download stays open.
  const registry = createServer(() => asked.resolve())
  // Port 0 lets the system choose a free one, which is why the address is put together only
  // afterwards.
  await new Promise<void>((resolve) => void registry.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void registry.close())
  const archive = `http://127.0.0.1:${(registry.address() as AddressInfo).port}/greeting.tgz`
  await first.run(
    async ({ ctx }, packageVersion, packageName, invokingDir) => {
      const recovery = { packageName, packageVersion, receiptId: 'receipt:greeting' }
      // Without retries the package manager gives up as soon as its connection is closed.
      const pnpmOptions = ['--fetch-retries=0']
      // Unlike `install`, this does not wait for `done`, which would not come while the registry
      // is silent.
      await ctx.get('desktopPnpm')!.installPlugin({ pnpmOptions, invokingDir, recovery })
    },
    archive,
    GREETING,
    home,
  )
  // Only now is the install known to be under way. Killing the application earlier could leave
  // nothing to recover.
  await asked.promise
  // SIGKILL cannot be caught, so the application has no chance to tidy up.
  await first.stop('SIGKILL')
  // The package manager has outlived the application, and gives up now.
  registry.closeAllConnections()

  // Without a display the question is written out, and closing it ends the application.
  const next = await start()
  expect(await next.exited).toBe(1)
  expect(next.output()).toContain(`${GREETING}@${archive} requires a recovery choice after interrupted-install`)
  expect(readFileSync(path.join(profile, 'package.json'), 'utf8')).toBe(before)
})

// The first source fails while it is loaded. The second loads well, but asks for a service `tool`
// that nobody offers, so it would wait without an error.
test.each([
  {
    mistake: 'a missing package',
    source: `import 'no-such-package'`,
    told: /'no-such-package' imported from .*odd\/index\.js/,
  },
  {
    mistake: 'a misspelt service',
    source: `export const inject = ['tool']; export const apply = () => undefined`,
    told: /odd waits for "tool", which no plugin offers/,
  },
])('a plugin with $mistake is told of by that word', async ({ source, told }) => {
  const { start, hostHome } = machine()
  // Writes the profile by hand instead of installing, so no entry in the log of installs plays a
  // part. `odd` comes after the two bundles that the desktop itself needs.
  writeFiles(path.join(hostHome, 'profiles/desktop'), {
    'package.json': { kvr: { profile: { bundles: ['@kestrove-ai/kvr-base', '@kestrove-ai/kvr-web-app', 'odd'] } } },
    'node_modules/odd/package.json': {
      name: 'odd',
      type: 'module',
      exports: './index.js',
      kvr: { bundle: { patch: 'rows.yml' } },
    },
    'node_modules/odd/index.js': source,
    'node_modules/odd/rows.yml': '- insert: [{ id: odd, name: odd }]',
  })
  const desktop = await start()
  // Waits for the words alone and not for a healthy desktop, as a plugin like this may keep it
  // from becoming one.
  await vi.waitFor(() => expect(desktop.output()).toMatch(told))
})

/** The files of the guide's example, each named before its content. */
function guideExample(): Record<string, string> {
  const guide = readFileSync(path.join(import.meta.dirname, '../docs/plugins.md'), 'utf8')
  // Takes a line that begins with a file name in backticks, an empty line, and the code block
  // below it up to the first closing fence. The name may have letters, digits, underscores and
  // dots, so `index.js` fits and a path with a slash does not.
  const files = guide.matchAll(/^`([\w.]+)`.*\n\n```\w+\n([\s\S]*?)^```$/gm)
  return Object.fromEntries([...files].map(([, name, content]) => [name!, content!]))
}

test('the plugin of the guide is tried, handed on, set up, switched off and removed', async () => {
  const { start, home, hostHome } = machine()
  const folder = path.join(home, 'kvr-plugin-dice')
  const example = guideExample()
  // The order is that of the guide. A file that the pattern has missed shows here, before an
  // incomplete plugin is tried.
  expect(Object.keys(example)).toEqual(['package.json', 'ravlin.patch.yml', 'index.js', 'client.js'])
  writeFiles(folder, example)
  // Runs the built command on the same home as the desktop. It starts in `home`, so paths such as
  // `./kvr-plugin-dice` are meant from there.
  const plugin = (...args: string[]) => {
    const cli = path.join(import.meta.dirname, '../lib/desktop-cli.js')
    const options = { cwd: home, env: { ...process.env, HOME: home, KVR_HOME: hostHome }, encoding: 'utf8' } as const
    return spawnSync(process.execPath, [cli, 'plugin', '--profile', 'desktop', ...args], options)
  }
  /** What the agents' tool says of itself, and what the settings show. */
  const startWithDice = async () => {
    const desktop = await start()
    await desktop.healthy()
    const tool = await desktop.run(({ ctx }) => ctx.get('tools')!.get('roll_dice')?.description ?? 'no dice')
    await press(desktop, 'Settings')
    // A plugin that is switched off has no entry in the settings, so there would be nothing to
    // press.
    if (tool !== 'no dice') await press(desktop, 'Dice')
    const text = await desktop.run(({ page }) => page()!.runScript<string>('document.body.innerText'))
    await desktop.stop()
    return [tool, text.includes('Ask an agent to roll some.')]
  }
  const first = await start()
  await first.healthy()
  await first.stop()

  const added = plugin('add', './kvr-plugin-dice')
  expect(added.status, added.stderr).toBe(0)
  expect(added.stderr).toContain('restart Velquarin to load kvr-plugin-dice')
  expect(await startWithDice()).toEqual(['Rolls dice with 6 sides each, and answers what they show.', true])
  const choosing = await start()
  await choosing.healthy()
  await press(choosing, 'Settings')
  await press(choosing, 'Dice')
  // Sets the value through the setter of the prototype, past one that a UI library may have put on
  // the element, and then sends the event itself. It has to bubble to reach a listener further up.
  await choosing.run(({ page }) =>
    page()!.runScript(`{
      const field = document.querySelector('[aria-label=Sides]')
      Object.getOwnPropertyDescriptor(HTMLSelectElement.prototype, 'value').set.call(field, '12')
      field.dispatchEvent(new Event('change', { bubbles: true }))
    }`),
  )
  const description = () => choosing.run(({ ctx }) => ctx.get('tools')!.get('roll_dice')?.description)
  // A setting works in the running desktop, unlike adding the plugin, which took a restart.
  await vi.waitFor(async () => expect(await description()).toContain('12 sides'))
  await choosing.stop()

  // `npm pack` writes into its working directory and names the archive after name and version,
  // which gives the `kvr-plugin-dice-1.0.0.tgz` of the next step.
  execFileSync('npm', ['pack', folder], { cwd: home, stdio: 'ignore' })
  expect(plugin('add', './kvr-plugin-dice-1.0.0.tgz')).toMatchObject({ status: 0 })
  // Each call writes the file anew with a single row, so `disabled` replaces the 20 sides and does
  // not add to them.
  const patch = (change: object) =>
    writeFiles(hostHome, { 'profiles/desktop/ravlin.patch.yml': [{ id: 'dice', ...change }] })
  patch({ config: { sides: 20 } })
  // The patch of the profile decides, although 12 sides were chosen in the settings before.
  expect(await startWithDice()).toEqual(['Rolls dice with 20 sides each, and answers what they show.', true])
  patch({ disabled: true })
  expect(await startWithDice()).toEqual(['no dice', false])

  expect(plugin('remove', 'kvr-plugin-dice')).toMatchObject({ status: 0 })
  // No trace may remain, neither the dependency nor the entry among the bundles.
  expect(readFileSync(path.join(hostHome, 'profiles/desktop/package.json'), 'utf8')).not.toContain('dice')
})
