import { randomBytes } from 'node:crypto'
import { type Context, Service } from '@kestrove-ai/ravlin'
import { isAbsolutePath } from '../../common/absolute-path.ts'
import { REMOTE_CONTROL_PACKAGE_NAME } from '../product-bundles.ts'
import { checkedProfileDir, isSafePackageName } from '../profile-bundles.ts'
import { Confirmations } from './confirmations.ts'
import {
  type DesktopBundleInventoryItem,
  type DesktopPluginStateBootstrap,
  DesktopPluginsError,
  disableDesktopProfileBundle,
  enableDesktopProfileBundle,
  readDesktopDisabledBundles,
  readDesktopProfileBundleInventory,
} from './disabled-bundles.ts'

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
  /** What a recovery switched off. */
  recoveryStatePath?: string
  /** The desktop package's own manifest. */
  installAnchor: string
  installRecovery: ProfileInstallLog
  now?: () => number
}

/** Knows the profile's files from before an install, and takes them back only if nobody else has changed them. */
export interface ProfileInstallLog {
  /** Runs a change of the application's own, which the log then knows too. */
  rewriteProfile<T>(work: () => Promise<T>): Promise<T>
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

/** A change that waits for its confirmation. */
interface Preview {
  packageName: string
  /** The file that takes or loses the mark. */
  statePath: string
}

const BUNDLE_ID_PATTERN = /^bundle_[\w-]{32}$/
const PREVIEW_ID_PATTERNS = { disable: /^disable_[\w-]{43}$/, enable: /^enable_[\w-]{43}$/ }
const CHANGES = { disable: disableDesktopProfileBundle, enable: enableDesktopProfileBundle }

/**
 * The bundles of the running profile, and the way to switch one for the next start: a preview names
 * the change, and executing it, once, makes it.
 */
export class DesktopPluginsService extends Service {
  private readonly bootstrap: DesktopPluginsBootstrap
  private readonly bundleIds = new Map<string, string>()
  private readonly previews: Confirmations<Preview>
  private changing = false
  private disposed = false

  constructor(ctx: Context, bootstrap: DesktopPluginsBootstrap) {
    assertBootstrap(bootstrap)
    super(ctx, 'desktopPlugins')
    this.bootstrap = bootstrap
    this.previews = new Confirmations(bootstrap.now ?? Date.now)
    ctx.effect(
      () => () => {
        this.disposed = true
        this.previews.clear()
        this.bundleIds.clear()
      },
      'kvr-plugin-desktop: desktop plugins lifetime',
    )
  }

  list(): DesktopBundleRow[] {
    this.assertLive()
    return this.inventory().map((item) => ({ bundleId: this.bundleId(item.packageName), ...item }))
  }

  isDisabled(packageName: string): boolean {
    this.assertLive()
    if (!isSafePackageName(packageName)) {
      throw new DesktopPluginsError('invalid-target', 'The Desktop plugin package name is invalid.')
    }
    return this.disabledPackageNames().includes(packageName)
  }

  /** Every mark of the profile, also on bundles that it no longer lists. */
  disabledPackageNames(): string[] {
    this.assertLive()
    const { profileName, statePath, recoveryStatePath } = this.bootstrap
    const files = recoveryStatePath === undefined ? [statePath] : [statePath, recoveryStatePath]
    const marked = new Set(files.flatMap((file) => [...readDesktopDisabledBundles(file, profileName)]))
    // Remote control is switched in the manifest, not by marks.
    marked.delete(REMOTE_CONTROL_PACKAGE_NAME)
    return [...marked].sort()
  }

  previewDisable(bundleId: string): DesktopBundlePreview {
    return this.preview('disable', bundleId)
  }

  previewEnable(bundleId: string): DesktopBundlePreview {
    return this.preview('enable', bundleId)
  }

  executeDisable(previewId: string): Promise<{ packageName: string }> {
    return this.execute('disable', previewId)
  }

  executeEnable(previewId: string): Promise<{ packageName: string }> {
    return this.execute('enable', previewId)
  }

  private preview(action: Action, bundleId: string): DesktopBundlePreview {
    this.assertLive()
    if (!BUNDLE_ID_PATTERN.test(bundleId)) throw new DesktopPluginsError('invalid-target')
    const row = this.list().find((other) => other.bundleId === bundleId)
    assertChangeable(action, row)
    const { packageName } = row
    const statePath = action === 'enable' ? this.disabledStatePath(packageName) : this.bootstrap.statePath
    const { profileName } = this.bootstrap
    return { profileName, packageName, ...this.previews.add(action, { packageName, statePath }) }
  }

  private async execute(action: Action, previewId: string): Promise<{ packageName: string }> {
    this.assertLive()
    if (!PREVIEW_ID_PATTERNS[action].test(previewId)) throw new DesktopPluginsError('preview-expired')
    if (this.changing) {
      throw new DesktopPluginsError('persistence-failed', 'Another Desktop plugin change is already running.')
    }
    const preview = this.previews.take(previewId)
    if (!preview) throw new DesktopPluginsError('preview-expired')
    this.changing = true
    try {
      return await this.persist(action, preview)
    } finally {
      this.changing = false
    }
  }

  private async persist(action: Action, { packageName, statePath }: Preview): Promise<{ packageName: string }> {
    try {
      // Much may have changed since the preview.
      const row = this.inventory().find((other) => other.packageName === packageName)
      assertChangeable(action, row)
      const { profileName, homeDir, installRecovery } = this.bootstrap
      // Remote control is switched in the profile's manifest.
      return await installRecovery.rewriteProfile(() =>
        CHANGES[action]({ profileName, homeDir, statePath }, packageName, () => this.assertLive()),
      )
    } catch (error) {
      if (error instanceof DesktopPluginsError) throw error
      throw new DesktopPluginsError('persistence-failed', undefined, { cause: error })
    }
  }

  private inventory(): DesktopBundleInventoryItem[] {
    return readDesktopProfileBundleInventory(this.bootstrap, this.bootstrap.recoveryStatePath)
  }

  private bundleId(packageName: string): string {
    const id = this.bundleIds.get(packageName) ?? `bundle_${randomBytes(24).toString('base64url')}`
    this.bundleIds.set(packageName, id)
    return id
  }

  /** The file whose mark an enable takes back: the user's own before the recovery's. */
  private disabledStatePath(packageName: string): string {
    const { profileName, statePath, recoveryStatePath } = this.bootstrap
    const marks = (file: string) => readDesktopDisabledBundles(file, profileName).has(packageName)
    return recoveryStatePath !== undefined && !marks(statePath) && marks(recoveryStatePath)
      ? recoveryStatePath
      : statePath
  }

  private assertLive(): void {
    if (this.disposed) throw new Error('kvr-plugin-desktop: desktopPlugins service disposed')
  }
}

export default DesktopPluginsService

function assertBootstrap(bootstrap: DesktopPluginsBootstrap): void {
  checkedProfileDir(bootstrap)
  const { installAnchor, recoveryStatePath } = bootstrap
  const paths = {
    'install anchor': installAnchor,
    ...(recoveryStatePath !== undefined && { 'recovery state path': recoveryStatePath }),
  }
  for (const [what, value] of Object.entries(paths)) {
    if (isAbsolutePath(value)) continue
    throw new Error(`kvr-plugin-desktop: desktop plugins ${what} must be an absolute path without NUL`)
  }
}

function assertChangeable(
  action: Action,
  row: DesktopBundleInventoryItem | undefined,
): asserts row is DesktopBundleInventoryItem {
  if (!row) throw new DesktopPluginsError('invalid-target')
  if (!row.mutable) throw new DesktopPluginsError('immutable-target', `This Desktop bundle cannot be ${action}d.`)
  if (row.status === (action === 'disable' ? 'disabled' : 'active')) {
    throw new DesktopPluginsError(`already-${row.status}`)
  }
}
