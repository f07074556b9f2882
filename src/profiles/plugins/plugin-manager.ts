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
import { packageNameFromSpecifier } from '../packages/package-overlay.ts'
import { LEGACY_REMOTE_CONTROL_PACKAGE_NAME, REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import { desktopPluginBundleMutable } from '../profile-bundles.ts'
import { readDesktopDisabledBundles, takeBackMarks } from './disabled-bundles.ts'
import { addPlugins, changeWhole, type InstallingProfile, manualReceipt } from './plugin-changes.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** The running profile, with what is kept about it outside of it. */
    desktopPluginState: InstallingProfile
  }
}

/** The host's plugin manager, with the product's own parts out of reach and notices that fit a line. */
export default class DesktopPluginManager extends PluginManager {
  static override readonly inject = [...PluginManager.inject, 'desktopPluginState']

  override async listBundles(): Promise<BundleEntry[]> {
    const marked = this.#markedBundles()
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
    const result = await this.ctx.desktopPluginState.installRecovery.rewriteProfile(() =>
      super.setBundleEnabled(name, enabled),
    )
    const isOn = enabled && result.application !== 'failed'
    return summarizePluginChange(isOn ? await this.#withoutMarks(result, [name]) : result)
  }

  override async setPluginEnabled(patchId: string, enabled: boolean): Promise<PluginChange> {
    return summarizePluginChange(await super.setPluginEnabled(patchId, enabled))
  }

  override install(target: string): Promise<PluginChange> {
    const added = { targets: [target], receipt: manualReceipt(), mayJoin: true }
    return wholeChange(
      { stage: 'install', target },
      () => super.install(target),
      (install) => addPlugins(this.ctx.desktopPluginState, added, install),
    )
  }

  override remove(name: string): Promise<PluginChange> {
    return wholeChange(
      { stage: 'remove', target: name },
      () => super.remove(name),
      (remove) => changeWhole(this.ctx.desktopPluginState, remove),
    )
  }

  /** What the next start leaves out although the profile lists it. */
  #markedBundles(): readonly string[] {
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
  async #withoutMarks(result: PluginChange, packageNames: readonly string[]): Promise<PluginChange> {
    const { profileName, userData } = this.ctx.desktopPluginState
    try {
      const wasMarked = await takeBackMarks(userData, profileName, packageNames)
      return { ...result, changed: result.changed || wasMarked }
    } catch (error) {
      return failed(result, error)
    }
  }
}

/** What becomes of a change when `protect` takes back one that fails, and may fail itself. */
async function wholeChange(
  request: Pick<PluginChange, 'stage' | 'target'>,
  change: () => Promise<PluginChange>,
  protect: (change: () => Promise<boolean>) => Promise<unknown>,
): Promise<PluginChange> {
  let result: PluginChange = { ...request, changed: false, application: 'failed' }
  try {
    await protect(async () => {
      result = await change()
      return result.application !== 'failed'
    })
    return result
  } catch (error) {
    return failed({ ...result, changed: false }, error)
  }
}

function failed(result: PluginChange, cause: unknown): PluginChange {
  const error = { code: `${result.stage}-failed`, diagnostic: messageOf(cause) }
  return { ...result, application: 'failed', error }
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
