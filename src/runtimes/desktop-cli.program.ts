import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import { PLAIN_SCRIPT_SWITCH } from 'desktop-webview/constants'
import { keepCompiledCode } from '../common/compiled-code.ts'
import { stackOf } from '../common/message-of.ts'
import { userDataOfHome } from '../common/user-data.ts'
import { DESKTOP_INSTALL_RECOVERY_STATE_ENV, userDataOfInstallLog } from '../profiles/backups/install-log.ts'
import { DesktopInstallRecoveryStore, PendingInstall } from '../profiles/backups/protected-install.ts'
import { packagedDependencyPath, unpackedArchivePath } from '../profiles/packages/archive-paths.ts'
import { repairDanglingProfilePackageLinks } from '../profiles/packages/dangling-links.ts'
import { dependenciesOf, hasPlugins, installedPackages } from '../profiles/packages/installed-packages.ts'
import { adoptMovedPackages } from '../profiles/packages/moved-packages.ts'
import { changePackagesAlone } from '../profiles/packages/package-files.ts'
import {
  FROZEN_INSTALL,
  isPackageChange,
  isPlainInstall,
  isRemoval,
  profileOptions,
} from '../profiles/packages/pnpm-commands.ts'
import { hasMovedProfileVirtualStore } from '../profiles/packages/profile-materializer.ts'
import { installProfilePackageResolver } from '../profiles/packages/profile-package-resolver.ts'
import { addPlugins, type ChangingProfile, changeWhole, manualReceipt } from '../profiles/plugins/plugin-changes.ts'
import { assertDesktopProfileName } from '../profiles/profile-name.ts'

interface HostCommandLine {
  /** Reads the process's arguments; ends by returning, by setting the exit code or by the exit function. */
  runCli(options: { allowDesktopProfile: boolean }): Promise<void>
}
type LoadModule = (url: string) => Promise<HostCommandLine | undefined>

const KVR_ENTRY_URL = pathToFileURL(packagedDependencyPath(import.meta.url, '@kestrove-ai/kvr/lib/bin.js')).href

/**
 * Runs the host's command line as the desktop's own `kvr`: on the profile of the terminal, with that
 * profile's packages repaired first, and with every added plugin noted for the next start to verify.
 */
export async function runDesktopKvrCli(
  environment: NodeJS.ProcessEnv = process.env,
  load: LoadModule = (url) => import(url),
  argv: string[] = process.argv,
): Promise<void> {
  const defaultProfile = takeVariable(environment, 'KVR_DESKTOP_DEFAULT_PROFILE', 'default profile')
  const recoveryStatePath = takeVariable(environment, DESKTOP_INSTALL_RECOVERY_STATE_ENV)
  clearPlainScriptSwitch(environment)
  if (defaultProfile !== undefined) replaceArguments(argv, withDefaultDesktopProfile(argv.slice(2), defaultProfile))

  const selected = argv.slice(2)
  const runHost = async () => {
    await (await load(KVR_ENTRY_URL))?.runCli({ allowDesktopProfile: true })
  }
  const run = async () => {
    const change = pluginChange(selected, environment)
    // The host says so itself when there is no such profile.
    if (!change || !existsSync(change.profileDir)) return runHost()
    // The desktop adds plugins as a whole itself, and waits for this process.
    if (recoveryStatePath === '' && change.subcommand === 'add') return runRepaired(change, argv, runHost)
    const restorePackages = async () => {
      // A profile without one had nothing installed, and pnpm refuses it.
      if (existsSync(path.join(change.profileDir, 'pnpm-lock.yaml'))) {
        await installAsLocked(change.profileName, argv, runHost)
      }
    }
    const userData = userDataFor(environment.KVR_HOME, recoveryStatePath)
    const log = userData === undefined ? undefined : installLog(change, userData)
    return runWhole({ ...change, restorePackages }, log, () => runRepaired(change, argv, runHost))
  }

  const profile = selectedDesktopCliProfile(selected)
  const hostEntry = fileURLToPath(KVR_ENTRY_URL)
  const isPacked = unpackedArchivePath(hostEntry) !== hostEntry
  if (profile === undefined || !isPacked) return run()
  const release = installProfilePackageResolver(desktopCliProfileManifestUrl(profile, environment))
  process.once('exit', release)
  try {
    await run()
  } catch (error) {
    process.off('exit', release)
    release()
    throw error
  }
}

/** The arguments with the profile added, unless they name one or mean a command that has none. */
export function withDefaultDesktopProfile(args: readonly string[], profileName: string): string[] {
  assertDesktopProfileName(profileName)
  const [command = '', ...rest] = args
  const isNamed = args.some((argument) => argument === '--profile' || argument.startsWith('--profile='))
  if (isNamed || ['web', '--help', '-h', '--version', '-V'].includes(command)) return [...args]
  return command === 'plugin' ? [command, '--profile', profileName, ...rest] : ['--profile', profileName, ...args]
}

export function selectedDesktopCliProfile(args: readonly string[]): string | undefined {
  if (args[0] === 'web') return 'web'
  for (const [index, argument] of args.entries()) {
    const name = argument === '--profile' ? args[index + 1] : /^--profile=(.*)$/s.exec(argument)?.[1]
    if (name) return name
  }
  return undefined
}

export function desktopCliProfileManifestUrl(profileName: string, environment: NodeJS.ProcessEnv): string {
  return pathToFileURL(path.join(profileDirectory(profileName, environment), 'package.json')).href
}

/** What this process starts must not run in plain-script mode by itself. */
export function clearPlainScriptSwitch(environment: NodeJS.ProcessEnv): void {
  for (const key of keysOf(environment, PLAIN_SCRIPT_SWITCH)) delete environment[key]
}

function profileDirectory(profileName: string, environment: NodeJS.ProcessEnv): string {
  const home = resolveKvrHome(environment)
  const directory = resolveProfileDir(profileName, home)
  if (path.dirname(directory) !== path.join(home, 'profiles')) {
    throw new Error(`kvr-desktop: unsafe CLI profile path for ${JSON.stringify(profileName)}`)
  }
  return directory
}

/** A hand-over from the desktop is for this process alone: its children must not see it. */
function takeVariable(environment: NodeJS.ProcessEnv, name: string, what = name): string | undefined {
  const keys = keysOf(environment, name)
  const values = new Set(keys.map((key) => environment[key]))
  for (const key of keys) delete environment[key]
  if (values.size > 1) throw new Error(`kvr-desktop: conflicting ${what} environment values`)
  return [...values][0]
}

function keysOf(environment: NodeJS.ProcessEnv, name: string): string[] {
  return Object.keys(environment).filter((key) => key.toUpperCase() === name)
}

interface PluginChange {
  subcommand: string
  /** What it is about, without its options. */
  targets: string[]
  profileName: string
  profileDir: string
}

/** What a plugin command is about to change, if it changes the packages of a profile that it names. */
function pluginChange(args: readonly string[], environment: NodeJS.ProcessEnv): PluginChange | undefined {
  if (args[0] !== 'plugin') return undefined
  const words: string[] = []
  const names = new Set<string>()
  const given = args.slice(1).values()
  for (const argument of given) {
    if (argument === '--profile') {
      const { value, done } = given.next()
      if (done) return undefined
      names.add(value)
    } else if (argument.startsWith('--profile=')) {
      names.add(argument.slice('--profile='.length))
    } else {
      words.push(argument)
    }
  }
  if (names.size > 1) throw new Error('kvr-desktop: conflicting plugin profile arguments')
  const [profileName] = names
  const [subcommand = '', ...rest] = words
  if (profileName === undefined || !isPackageChange(subcommand)) return undefined
  assertDesktopProfileName(profileName)
  const targets = rest.filter((word) => !word.startsWith('-'))
  return { subcommand, targets, profileName, profileDir: profileDirectory(profileName, environment) }
}

/** Puts the profile's packages in order as far as the command needs it, then runs the command as typed. */
async function runRepaired(
  { subcommand, profileName, profileDir }: PluginChange,
  argv: string[],
  runHost: () => Promise<void>,
): Promise<void> {
  adoptMovedPackages(profileDir)
  const names = repairDanglingProfilePackageLinks(profileDir)
  if (names.length) process.stderr.write(`kvr-desktop: removed dangling package links: ${names.join(', ')}\n`)
  if (!isPlainInstall(subcommand) && (await hasMovedProfileVirtualStore(profileDir))) {
    await repairMovedVirtualStore(profileName, argv, runHost)
  }
  const end = argv.indexOf('--', 2)
  const requested = argv.slice(2)
  argv.splice(end < 0 ? argv.length : end, 0, ...profileOptions(subcommand))
  try {
    await runHost()
  } finally {
    replaceArguments(argv, requested)
  }
}

async function repairMovedVirtualStore(profile: string, argv: string[], runHost: () => Promise<void>): Promise<void> {
  const outcome = await installAsLocked(profile, argv, runHost)
  if (outcome !== 0) throw new Error(`kvr-desktop: moved profile dependency repair failed (exit ${outcome})`)
}

/** Installs the profile's packages again as its lockfile says; answers the exit code. */
async function installAsLocked(profile: string, argv: string[], runHost: () => Promise<void>): Promise<number> {
  const requested = argv.slice(2)
  const { exitCode } = process
  try {
    process.exitCode = undefined
    replaceArguments(argv, ['plugin', '--profile', profile, ...FROZEN_INSTALL])
    return Number((await captureExit(runHost)) ?? process.exitCode ?? 0)
  } finally {
    replaceArguments(argv, requested)
    process.exitCode = exitCode
  }
}

interface InstallLog {
  userData: string
  installRecovery: DesktopInstallRecoveryStore
}

/**
 * The desktop's terminal names the install log, and the desktop itself names none: it keeps the log alone. In any other
 * terminal the host's home may lie in the user data.
 */
function userDataFor(home: string | undefined, recoveryStatePath: string | undefined): string | undefined {
  if (!home || recoveryStatePath === '') return undefined
  return recoveryStatePath === undefined ? userDataOfHome(home) : userDataOfInstallLog(recoveryStatePath)
}

function installLog({ profileName, profileDir }: PluginChange, userData: string): InstallLog {
  const generationId = `terminal:${randomUUID()}`
  return {
    userData,
    installRecovery: new DesktopInstallRecoveryStore({ userData, profileName, profileDir, generationId }),
  }
}

/** Runs a change of the profile's packages. With a log, what no start has verified yet can be taken back. */
async function runWhole(
  profile: PluginChange & ChangingProfile,
  log: InstallLog | undefined,
  run: () => Promise<void>,
): Promise<void> {
  const { subcommand, targets, profileDir } = profile
  let exitCode: number | undefined
  let isDone = false
  const succeeds = async () => {
    exitCode = await captureExit(run)
    isDone = Number(exitCode ?? process.exitCode ?? 0) === 0
    return isDone
  }
  if (log && subcommand === 'add') {
    const added = await addPlugins({ ...profile, ...log }, { targets, receipt: manualReceipt() }, succeeds).catch(
      (error) => {
        if (!(error instanceof PendingInstall)) throw error
        const { profileName } = error
        process.stderr.write(
          `kvr-desktop: start Velquarin anew with the profile "${profileName}" first, so that it tries what was added there last\n`,
        )
        process.exitCode = 1
        return undefined
      },
    )
    if (added) tellOfPlugins(profileDir, added)
  } else {
    const before = dependenciesOf(profileDir)
    if (isRemoval(subcommand) || subcommand === 'add') await changeWhole({ ...profile, ...log }, succeeds)
    else await changePackagesAlone(profileDir, () => log?.installRecovery.rewriteProfile(succeeds) ?? succeeds())
    if (isDone && isRemoval(subcommand)) await log?.installRecovery.tryAgain()
    if (isDone && subcommand === 'add') tellOfPlugins(profileDir, installedPackages(profileDir, before, targets))
  }
  // A host that ended the process has left things open that would keep it alive.
  if (exitCode !== undefined) process.exit(exitCode)
}

function tellOfPlugins(profileDir: string, packageNames: readonly string[]): void {
  const plugins = packageNames.filter((name) => hasPlugins(profileDir, name))
  for (const name of packageNames) {
    if (!plugins.includes(name)) process.stderr.write(`kvr-desktop: ${name} is no plugin: it declares no kvr.bundle\n`)
  }
  if (plugins.length) process.stderr.write(`kvr-desktop: restart Velquarin to load ${plugins.join(', ')}\n`)
}

class CapturedDesktopCliExit {
  readonly code: number

  constructor(code: number) {
    this.code = code
  }
}

/**
 * Keeps the process alive when the command ends it; answers the exit code that it gave then. The command
 * may do so anywhere, also in code that it does not wait for.
 */
async function captureExit(run: () => Promise<void>): Promise<number | undefined> {
  const { exit } = process
  const ended = Promise.withResolvers<number | undefined>()
  process.exit = (code) => {
    const given = code ?? process.exitCode ?? 0
    const captured = new CapturedDesktopCliExit(Number.isSafeInteger(given) ? Number(given) : 1)
    ended.resolve(captured.code)
    throw captured
  }
  process.on('uncaughtException', ended.reject)
  run().then(() => ended.resolve(undefined), ended.reject)
  try {
    return await ended.promise
  } finally {
    // An exit in such code comes up as an error of its own, a moment later.
    await setImmediate()
    process.off('uncaughtException', ended.reject)
    process.exit = exit
  }
}

function replaceArguments(argv: string[], args: readonly string[]): void {
  argv.splice(2, argv.length, ...args)
}

if (import.meta.main) {
  keepCompiledCode()
  try {
    await runDesktopKvrCli()
  } catch (error) {
    process.stderr.write(`kvr-desktop: failed to start packaged kvr: ${stackOf(error)}\n`)
    process.exitCode = 1
  }
}
