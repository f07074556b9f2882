import type { LocalSite } from '../local-site.ts'
import type { SiteInstallKind } from '../runtime/local-site-commands.ts'
import type { SitePackageManagerKind } from '../runtime/local-site-package-manager.ts'

/** What keeps a folder from being a site. */
export type LocalSiteIssue =
  | 'not-directory'
  | 'missing-package-json'
  | 'invalid-package-json'
  | 'unsupported-site-framework'
  | 'unsupported-astro-version'
  | 'missing-dev-script'
  | 'astro-not-installed'
  | 'missing-visual-editor-dependency'
  | 'visual-editor-not-installed'
  | 'unsupported-package-manager'

export interface LocalSiteInspection {
  /** With all links resolved. */
  canonicalRoot?: string
  projectName?: string
  /** SHA-256 of the manifest. */
  manifestDigest?: string
  /** Empty exactly when there is a site. */
  issues: LocalSiteIssue[]
  packageManager?: SitePackageManagerKind
  /** Only when an install mends every issue. */
  installKind?: SiteInstallKind
  site?: LocalSite
}

/** Whether a project can run with the visual editor. Nothing of it is executed. */
export async function inspect(_root: string): Promise<LocalSiteInspection> {
  throw new Error('inspection of sites is not built yet')
}

/** Whether the project's Astro configuration is fit for the visual editor. */
export async function visualEditorConfigured(_root: string): Promise<boolean> {
  throw new Error('inspection of sites is not built yet')
}
