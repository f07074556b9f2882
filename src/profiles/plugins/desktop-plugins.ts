/*
 * Offers the bundles of one profile as a service on the context and switches them in two steps.
 * Listing hands out random ids, a preview trades such an id for a confirmation, and executing the
 * confirmation runs the matching change from disabled-bundles.ts inside the install log's
 * rewriteProfile. The ids, the open confirmations and the flag for a running change live in memory
 * and end with the service. The inventory is read from disk again at each step, so the target is
 * checked at the preview and once more at execution.
 */
import { randomBytes } from 'node:crypto'
import { type Context, Service } from '@kestrove-ai/ravlin'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { checkedProfileDir, isSafePackageName } from '../profile-bundles.ts'
import { Confirmations } from './confirmations.ts'
import {
  type DesktopBundleInventoryItem,
  type DesktopPluginStateBootstrap,
  DesktopPluginsError,
  disableDesktopProfileBundle,
  enableDesktopProfileBundle,
  readDesktopProfileBundleInventory,
  switchedOffBundles,
} from './disabled-bundles.ts'
import type { ProfileInstallLog } from './plugin-changes.ts'

export {
  activeDesktopProfileLayers,
  clearDesktopProfilePluginState,
  DesktopPluginsError,
  desktopPluginBundleMutable,
  disableDesktopProfileBundle,
  enableDesktopProfileBundle,
  readDesktopDisabledBundles,
  readDesktopProfileBundleInventory,
  recoverDesktopProfileBundles,
} from './disabled-bundles.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    desktopPlugins: DesktopPluginsService
  }
}

export interface DesktopPluginsBootstrap extends DesktopPluginStateBootstrap {
  /** The desktop package's own manifest. */
  installAnchor: string
  /**
   * Wraps each executed change, so that the log can count the rewritten files as the application's
   * own.
   */
  installRecovery: ProfileInstallLog
  /**
   * The clock for the confirmations; Date.now takes its place when it is left out.
   */
  now?: () => number
}

export interface DesktopBundleRow extends DesktopBundleInventoryItem {
  /** Names the bundle for the life of the service, and tells nothing about it. */
  bundleId: string
}

export interface DesktopBundlePreview {
  previewId: string
  profileName: string
  packageName: string
  expiresAt: string
}

type Action = 'disable' | 'enable'

/**
 * 24 random bytes make 24 / 3 * 4 = 32 base64url characters without padding, which is the length
 * asked for here.
 */
const BUNDLE_ID_PATTERN = /^bundle_[\w-]{32}$/
/**
 * The action is part of the id, so executeEnable refuses a preview made for disabling before it is
 * taken, and that preview stays usable.
 */
const PREVIEW_ID_PATTERNS = { disable: /^disable_[\w-]{43}$/, enable: /^enable_[\w-]{43}$/ }
const CHANGES = { disable: disableDesktopProfileBundle, enable: enableDesktopProfileBundle }

/**
 * The bundles of the running profile, and the way to switch one for the next start: a preview names
 * the change, and executing it, once, makes it.
 */
export class DesktopPluginsService extends Service {
  readonly #bootstrap: DesktopPluginsBootstrap
  readonly #bundleIds = new Map<string, string>()
  readonly #previews: Confirmations<string>
  #changing = false
  #disposed = false

  constructor(ctx: Context, bootstrap: DesktopPluginsBootstrap) {
    // Runs before super, so a bad bootstrap throws before the base constructor has done anything.
    assertBootstrap(bootstrap)
    super(ctx, 'desktopPlugins')
    this.#bootstrap = bootstrap
    this.#previews = new Confirmations(bootstrap.now ?? Date.now)
    ctx.effect(
      () => () => {
        // From here on the public methods throw, and a change that still waits for its file lock
        // meets the same flag through its authorize callback.
        this.#disposed = true
        this.#previews.clear()
        this.#bundleIds.clear()
      },
      'kvr-plugin-desktop: desktop plugins lifetime',
    )
  }

  /**
   * Reads the manifest and the marks on every call, while a bundle keeps its id from call to call.
   */
  list(): DesktopBundleRow[] {
    this.#assertLive()
    return this.#inventory().map((item) => ({ bundleId: this.#bundleId(item.packageName), ...item }))
  }

  /**
   * Answers from the marks alone: a marked bundle that the profile no longer lists is true as
   * well, and remote control never is, because switchedOffBundles drops its mark.
   */
  isDisabled(packageName: string): boolean {
    this.#assertLive()
    if (!isSafePackageName(packageName)) {
      throw new DesktopPluginsError('invalid-target', 'The Desktop plugin package name is invalid.')
    }
    return this.disabledPackageNames().includes(packageName)
  }

  /** Every mark of the profile, also on bundles that it no longer lists. */
  disabledPackageNames(): string[] {
    this.#assertLive()
    const { profileName, userData } = this.#bootstrap
    return [...switchedOffBundles(userData, profileName)].sort()
  }

  previewDisable(bundleId: string): DesktopBundlePreview {
    return this.#preview('disable', bundleId)
  }

  previewEnable(bundleId: string): DesktopBundlePreview {
    return this.#preview('enable', bundleId)
  }

  executeDisable(previewId: string): Promise<{ packageName: string }> {
    return this.#execute('disable', previewId)
  }

  executeEnable(previewId: string): Promise<{ packageName: string }> {
    return this.#execute('enable', previewId)
  }

  #preview(action: Action, bundleId: string): DesktopBundlePreview {
    this.#assertLive()
    if (!BUNDLE_ID_PATTERN.test(bundleId)) throw new DesktopPluginsError('invalid-target')
    // An id that was never handed out matches no row, and assertChangeable turns that into
    // invalid-target.
    const row = this.list().find((other) => other.bundleId === bundleId)
    assertChangeable(action, row)
    const { packageName } = row
    return { profileName: this.#bootstrap.profileName, packageName, ...this.#previews.add(action, packageName) }
  }

  async #execute(action: Action, previewId: string): Promise<{ packageName: string }> {
    this.#assertLive()
    if (!PREVIEW_ID_PATTERNS[action].test(previewId)) throw new DesktopPluginsError('preview-expired')
    // Comes before the preview is taken, so a caller who is turned away here can try again with
    // the same preview.
    if (this.#changing) {
      throw new DesktopPluginsError('persistence-failed', 'Another Desktop plugin change is already running.')
    }
    const packageName = this.#previews.take(previewId)
    if (packageName === undefined) throw new DesktopPluginsError('preview-expired')
    // No await lies between the check of this flag and here, so two calls can't both get past it.
    this.#changing = true
    try {
      // Awaited inside the try, so the flag falls only when the change has settled; a bare return
      // would clear it at once.
      return await this.#persist(action, packageName)
    } finally {
      this.#changing = false
    }
  }

  async #persist(action: Action, packageName: string): Promise<{ packageName: string }> {
    try {
      // Much may have changed since the preview.
      const row = this.#inventory().find((other) => other.packageName === packageName)
      assertChangeable(action, row)
      // Remote control is switched in the profile's manifest.
      return await this.#bootstrap.installRecovery.rewriteProfile(() =>
        CHANGES[action](this.#bootstrap, packageName, () => this.#assertLive()),
      )
    } catch (error) {
      // Refusals keep their code. Other failures, such as the plain error of a disposed service,
      // reach the caller as persistence-failed with the original as cause.
      if (error instanceof DesktopPluginsError) throw error
      throw new DesktopPluginsError('persistence-failed', undefined, { cause: error })
    }
  }

  #inventory(): DesktopBundleInventoryItem[] {
    return readDesktopProfileBundleInventory(this.#bootstrap)
  }

  #bundleId(packageName: string): string {
    const id = this.#bundleIds.get(packageName) ?? `bundle_${randomBytes(24).toString('base64url')}`
    this.#bundleIds.set(packageName, id)
    return id
  }

  #assertLive(): void {
    if (this.#disposed) throw new Error('kvr-plugin-desktop: desktopPlugins service disposed')
  }
}

export default DesktopPluginsService

function assertBootstrap(bootstrap: DesktopPluginsBootstrap): void {
  // Called for its checks; the directory that it answers is not needed here.
  checkedProfileDir(bootstrap)
  if (isAbsolutePath(bootstrap.installAnchor)) return
  throw new Error('kvr-plugin-desktop: desktop plugins install anchor must be an absolute path without NUL')
}

function assertChangeable(
  action: Action,
  row: DesktopBundleInventoryItem | undefined,
): asserts row is DesktopBundleInventoryItem {
  if (!row) throw new DesktopPluginsError('invalid-target')
  if (!row.mutable) throw new DesktopPluginsError('immutable-target', `This Desktop bundle cannot be ${action}d.`)
  // Disabling a row that is disabled gives already-disabled, and enabling one that is active gives
  // already-active; the status completes the code.
  if (row.status === (action === 'disable' ? 'disabled' : 'active')) {
    throw new DesktopPluginsError(`already-${row.status}`)
  }
}
