/*
 * Provides the service that lists and switches the bundles and plugin rows of the running profile,
 * and installs and removes its packages. Changes to bundles and packages go into the profile's
 * manifest under a file lock and count from the next start; changes to rows go to the loader first
 * and then into the patch file. Methods that change something pass through `#change`, which turns
 * an error into an answer marked `failed`, so callers must look at the result. The reading methods
 * let errors through. Nothing is cached here: each call asks the manifest, the loader or the
 * package lookup again.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { saveOverride } from '@kestrove-ai/kvr-app-boot'
import type {} from '@kestrove-ai/kvr-subprocess'
import type { Context } from '@kestrove-ai/ravlin'
import { Service } from '@kestrove-ai/ravlin'
import type { PluginPackage } from '@kestrove-ai/ravlin-plugin-loader'
import { bundlesOf, changePackages, declaresBundle, dependenciesOf, switchBundle } from './profile-packages.ts'
import type { BundleDetail, BundleEntry, PluginChange, PluginRow } from './records.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    pluginManager: PluginManager
  }
}

/** The bundles and plugins of the running profile, as a person sees and switches them. */
export class PluginManager extends Service {
  static readonly inject = ['loader', 'pluginPackages', 'profileContext', 'subprocess']

  constructor(ctx: Context) {
    // The name has to match the key declared in `Services` above.
    super(ctx, 'pluginManager')
  }

  /** The bundles that the profile lists, then those that are installed but switched off. */
  async listBundles(): Promise<BundleEntry[]> {
    const { dir } = this.ctx.profileContext
    const listed = bundlesOf(dir)
    const installed = dependenciesOf(dir)
    // A set keeps the order of first appearance: with a and b listed, and b and c installed, the
    // result is a, b, c.
    return [...new Set([...listed, ...installed])].flatMap((name) => {
      const found = this.#packageOf(name)
      // A listed name stays even if its package can't be found, so that it can still be switched
      // off. An unlisted dependency counts only if it declares a bundle; ordinary libraries are
      // left out.
      if (!listed.includes(name) && !declaresBundle(found?.manifest)) return []
      const isInstalled = installed.includes(name)
      // The manifest is free-form JSON, so this may be something other than text.
      const description = found?.manifest.description
      return {
        name,
        version: found?.version,
        description: typeof description === 'string' ? description : undefined,
        official: !isInstalled,
        installed: isInstalled,
        removable: isInstalled,
        enabled: listed.includes(name),
      }
    })
  }

  /** The bundle's own page of text, in the given language if it has one. */
  async readBundleDetail(
    name: string,
    language: string,
    options: { signal?: AbortSignal } = {},
  ): Promise<BundleDetail> {
    const dir = this.#packageOf(name)?.dir
    // Without a directory the list is empty and the answer is `none`.
    for (const file of dir ? [`README.${language}.md`, 'README.md'] : []) {
      try {
        return { status: 'ready', text: await readFile(path.join(dir!, file), { encoding: 'utf8', ...options }) }
      } catch (error) {
        // Only a missing file leads on to the next name. An aborted or otherwise failed read
        // reaches the caller.
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      }
    }
    return { status: 'none' }
  }

  /** The loaded rows. Those of the host itself are read-only: without them nobody could switch them on again. */
  async listPlugins(): Promise<PluginRow[]> {
    return this.ctx.loader.entries.map(({ id, options, disabled }) => ({
      id,
      moduleName: options.name ?? '',
      patchId: options.name?.startsWith('@kestrove-ai/') ? undefined : options.id,
      enabled: !disabled,
    }))
  }

  /** Takes effect with the next start. */
  async setBundleEnabled(name: string, enabled: boolean): Promise<PluginChange> {
    return this.#change({ stage: 'enable', target: name, enabled }, async () => {
      // Checked only when switching on: a bundle whose package has gone must still be removable
      // from the list.
      if (enabled && !declaresBundle(this.#packageOf(name)?.manifest)) throw new Error(`${name} is no installed bundle`)
      const changed = await switchBundle(this.ctx.profileContext.dir, name, enabled)
      return { changed, application: 'restart' }
    })
  }

  /** Takes effect at once and is kept. A plugin that fails to start stays off. */
  async setPluginEnabled(patchId: string, enabled: boolean): Promise<PluginChange> {
    return this.#change({ stage: 'enable', target: patchId, enabled }, async () => {
      // Going through the rows keeps the host's own out of reach, since they carry no `patchId`.
      const row = (await this.listPlugins()).find((other) => other.patchId === patchId)
      const entry = row && this.ctx.loader.entries.find((other) => other.id === row.id)
      if (!entry) throw new Error(`${patchId} can't be switched`)
      // The two flags are opposites, so differing means already done: a request for true on a row
      // with `disabled` false changes nothing.
      if (entry.disabled !== enabled) return { changed: false, application: 'applied' }
      // Before saving, so that a plugin that fails to start throws here and leaves the patch file
      // as it was.
      await this.ctx.loader.setDisabled(entry, !enabled)
      try {
        await saveOverride('plugin-manager', this.ctx.profileContext.patchPath, { id: patchId, disabled: !enabled })
      } catch (error) {
        // Puts the running row back, so that it agrees with the file that couldn't be written.
        await this.ctx.loader.setDisabled(entry, enabled)
        throw error
      }
      return { changed: true, application: 'applied' }
    })
  }

  /** Adds a package to the profile, and its bundle to the next start. */
  async install(target: string): Promise<PluginChange> {
    return this.#changePackages('install', 'add', target)
  }

  /**
   * Takes the package out of the dependencies and its bundle off the list. What is already loaded
   * stays until the next start.
   */
  async remove(name: string): Promise<PluginChange> {
    return this.#changePackages('remove', 'remove', name)
  }

  #changePackages(stage: 'install' | 'remove', command: string, target: string): Promise<PluginChange> {
    return this.#change({ stage, target }, async () => {
      // The package manager would read a leading dash as an option. Quoting makes an empty target
      // visible in the message.
      if (!target || target.startsWith('-')) throw new Error(`${JSON.stringify(target)} is no package`)
      let output = ''
      // The callback runs while the manifest is locked and can hand back only the exit code, so
      // the output is kept aside for the error below.
      const exitCode = await changePackages(this.ctx.profileContext.dir, [command, target], async (args) => {
        const result = await this.#runPackageManager(args)
        output = result.output
        return result.exitCode
      })
      // After a failed run the bundle list has not been touched.
      if (exitCode !== 0) throw new Error(output || `the package manager ended with ${exitCode}`)
      return { changed: true, application: 'restart' }
    })
  }

  async #runPackageManager(args: readonly string[]): Promise<{ exitCode: number; output: string }> {
    const { dir, packageManager } = this.ctx.profileContext
    // The limit is 64 KiB, for each of the two streams.
    const kept = { maxBytes: 65_536 }
    const child = this.ctx.subprocess.spawn({
      argv: [packageManager.command, ...packageManager.args, ...args],
      cwd: dir,
      // Without it the package manager would wait for answers that nobody can give.
      env: { ...packageManager.env, CI: 'true' },
      stdio: { stdin: 'ignore', stdout: kept, stderr: kept },
      graceMs: 3_000,
    })
    const { exitCode } = await child.done
    // What an install script leaves running must not keep the profile locked.
    child.terminate()
    // The lock is released only after this method returns, so the wait belongs inside it.
    await child.waitForExit()
    const { stdout, stderr } = child.collected
    // A process that ended without an exit code counts as failed. Both streams were set to be kept
    // above, hence the assertions.
    return { exitCode: exitCode ?? 1, output: `${stdout!.readFrom(0).text}${stderr!.readFrom(0).text}`.trim() }
  }

  /**
   * Runs `work` and adds its outcome to the request, so that the answer names the stage and target
   * either way. The error code follows from the stage, as in `install-failed`.
   */
  async #change(
    request: Pick<PluginChange, 'stage' | 'target' | 'enabled'>,
    work: () => Promise<Pick<PluginChange, 'changed' | 'application'>>,
  ): Promise<PluginChange> {
    try {
      return { ...request, ...(await work()) }
    } catch (error) {
      // The stack carries the message too; a thrown value that is no `Error` is turned into text.
      const diagnostic = error instanceof Error ? error.stack : String(error)
      return {
        ...request,
        changed: false,
        application: 'failed',
        error: { code: `${request.stage}-failed`, diagnostic },
      }
    }
  }

  /**
   * Looks the name up from the profile's manifest, so the result depends on the profile and not on
   * where this module lies.
   */
  #packageOf(name: string): PluginPackage | undefined {
    const profile = pathToFileURL(path.join(this.ctx.profileContext.dir, 'package.json'))
    return this.ctx.pluginPackages.packageOf(name, profile)
  }
}
