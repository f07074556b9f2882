import {
  type BundleDetail,
  type BundleEntry,
  type PluginChange,
  PluginManager,
  type PluginRow,
} from '@kestrove-ai/kvr-plugin-manager'
import { maskSecrets } from '../../common/mask-secrets.ts'
import { messageOf } from '../../common/message-of.ts'
import { inUserData } from '../../common/user-data.ts'
import { dependenciesOf, installedPackages } from '../packages/installed-packages.ts'
import { packageNameFromSpecifier } from '../packages/package-overlay.ts'
import { LEGACY_REMOTE_CONTROL_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import { desktopPluginBundleMutable } from '../profile-bundles.ts'
import type { ProfileInstallLog } from './desktop-plugins.ts'
import { readDesktopDisabledBundles, takeBackMarks } from './disabled-bundles.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** What is kept about the running profile outside of it. */
    desktopPluginState: {
      profileName: string
      userData: string
      installRecovery: ProfileInstallLog
    }
  }
}

/** The host's plugin manager, with the product's own parts out of reach and notices that fit a line. */
export default class DesktopPluginManager extends PluginManager {
  static override readonly inject = [...PluginManager.inject, 'desktopPluginState']

  override async listBundles(): Promise<BundleEntry[]> {
    const marked = this.markedBundles()
    return (await super.listBundles())
      .filter(({ name }) => name !== LEGACY_REMOTE_CONTROL_PACKAGE_NAME && desktopPluginBundleMutable(name))
      .map((entry) => {
        if (entry.name === REMOTE_CONTROL_PACKAGE_NAME) {
          return { ...entry, official: true, installed: false, removable: false }
        }
        return marked.includes(entry.name) ? { ...entry, enabled: false } : entry
      })
  }

  override async readBundleDetail(
    name: string,
    language: string,
    options?: { signal?: AbortSignal },
  ): Promise<BundleDetail> {
    return name === REMOTE_CONTROL_PACKAGE_NAME ? { status: 'none' } : super.readBundleDetail(name, language, options)
  }

  override async listPlugins(): Promise<PluginRow[]> {
    return (await super.listPlugins()).map((row) => {
      const packageName = packageNameFromSpecifier(row.moduleName)
      if (packageName === undefined) return row
      if (packageName !== REMOTE_CONTROL_PACKAGE_NAME && desktopPluginBundleMutable(packageName)) return row
      const { patchId: _, ...readOnly } = row
      return { ...readOnly, readOnlyReason: 'management-required' }
    })
  }

  override async setBundleEnabled(name: string, enabled: boolean): Promise<PluginChange> {
    if (name === LEGACY_REMOTE_CONTROL_PACKAGE_NAME || (!enabled && !desktopPluginBundleMutable(name))) {
      const error = { code: 'management-required' }
      return { changed: false, application: 'failed', stage: 'enable', target: name, enabled, error }
    }
    const result = await this.rewriteProfile(() => super.setBundleEnabled(name, enabled))
    const isOn = enabled && result.application !== 'failed'
    return summarizePluginChange(isOn ? await this.withoutMarks(result, [name]) : result)
  }

  override async setPluginEnabled(patchId: string, enabled: boolean): Promise<PluginChange> {
    return summarizePluginChange(await super.setPluginEnabled(patchId, enabled))
  }

  override async install(target: string): Promise<PluginChange> {
    const { dir } = this.ctx.profileContext
    const before = dependenciesOf(dir)
    const result = await this.rewriteProfile(() => super.install(target))
    if (result.application === 'failed') return result
    return this.withoutMarks(result, installedPackages(dir, before, [target]))
  }

  override remove(name: string): Promise<PluginChange> {
    return this.rewriteProfile(() => super.remove(name))
  }

  private rewriteProfile(change: () => Promise<PluginChange>): Promise<PluginChange> {
    return this.ctx.desktopPluginState.installRecovery.rewriteProfile(change)
  }

  /** What the next start leaves out although the profile lists it. */
  private markedBundles(): readonly string[] {
    const { profileName, userData } = this.ctx.desktopPluginState
    // Without the community Market, whose service this is, only a recovery's marks count.
    const plugins = this.ctx.get('desktopPlugins')
    return (
      plugins?.disabledPackageNames() ?? [
        ...readDesktopDisabledBundles(inUserData(userData, 'startupRecovery'), profileName),
      ]
    )
  }

  /** A mark outweighs the profile's list, so a bundle that shall load has to lose it too. */
  private async withoutMarks(result: PluginChange, packageNames: readonly string[]): Promise<PluginChange> {
    const { profileName, userData } = this.ctx.desktopPluginState
    try {
      const wasMarked = await takeBackMarks(userData, profileName, packageNames)
      return { ...result, changed: result.changed || wasMarked }
    } catch (error) {
      const failure = { code: `${result.stage}-failed`, diagnostic: messageOf(error) }
      return { ...result, application: 'failed', error: failure }
    }
  }
}

/** Leaves the gist of a diagnostic, without secrets, to a notice; the whole of it goes to the warnings. */
export function summarizePluginChange(result: PluginChange): PluginChange {
  const diagnostic = result.error?.diagnostic
  if (!diagnostic) return result
  const masked = maskSecrets(diagnostic)
  const brief = shorten(masked.split(STACK_FRAME, 1)[0]!.replace(/\s+/g, ' ').trim())
  if (brief === diagnostic) return result
  console.warn(`[desktop-plugin-manager] ${masked}`)
  return { ...result, error: { ...result.error!, diagnostic: brief } }
}

/**
 * "at" on a line of its own, or within a line before what looks like a place in a file. It begins
 * with the blanks before it, all of them, so that long runs of blanks are read only once.
 */
const STACK_FRAME = /(?<!\s)(?:[^\S\n]*\n\s*at\s|\s+at\s+\S+(?:\s*\(|:\d))/
const MAX_BRIEF_LENGTH = 200

function shorten(text: string): string {
  return text.length > MAX_BRIEF_LENGTH ? `${text.slice(0, MAX_BRIEF_LENGTH - 3)}…` : text
}
