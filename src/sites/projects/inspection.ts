/*
 * Judges from its files whether a folder is an Astro project that can run with the visual editor.
 * The inspection resolves the folder, reads its manifest and checks the declared Astro version,
 * and a failure in any of these ends it with a single issue. After that it gathers the issues of
 * the dev script and the installed packages together, and works out whether an install would mend
 * them. Without issues it derives the port and returns a site, which is not registered here.
 * Nothing is kept between calls, so each one sees the files as they are now.
 */
import { hash } from 'node:crypto'
import { readFile, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { satisfies, subset, validRange } from 'semver'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import { ASTRO_CONFIG_FILES, isAstroVisualEditorConfigSource } from '../editor/astro-config.ts'
import { EDITOR_PACKAGE } from '../editor/version.ts'
import { isAbsoluteHostPath, localSiteDirectoryName, siteId } from '../paths.ts'
import type { SiteInstallKind } from '../runtime/commands.ts'
import { isHalfInstalled } from '../runtime/half-install.ts'
import { DEPENDENCY_GROUPS, LOCK_FILES, recordOf } from '../runtime/package-inputs.ts'
import { detectLocalSitePackageManager, readManifest, type SitePackageManagerKind } from '../runtime/package-manager.ts'
import type { LocalSite } from '../site.ts'
import { validPort } from './registry.ts'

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

/**
 * How much is filled in depends on how far the inspection came. If the folder or its manifest
 * can't be read, only the issues are there; from then on root, name and digest are present as
 * well.
 */
export interface LocalSiteInspection {
  /** With all links resolved. */
  canonicalRoot?: string
  projectName?: string
  /** SHA-256 of the manifest. */
  manifestDigest?: string
  /** Empty exactly when there is a site. */
  issues: LocalSiteIssue[]
  /**
   * Comes together with installKind or not at all.
   */
  packageManager?: SitePackageManagerKind
  /** Only when an install mends every issue. */
  installKind?: SiteInstallKind
  site?: LocalSite
}

/**
 * Applied twice: to the range that the manifest declares and to the version that is installed.
 */
const SUPPORTED_ASTRO_RANGE = '>=7.0.0 <8.0.0'
const DEFAULT_ASTRO_PORT = 4321
/**
 * Holds for the Astro configuration files too, not just for package.json.
 */
const MAX_PACKAGE_JSON_BYTES = 1024 * 1024

/** Whether a project can run with the visual editor. Nothing of it is executed. */
export async function inspect(root: string): Promise<LocalSiteInspection> {
  // From here on only the resolved path is used, so a project reached through a link gets the same
  // id as one reached directly.
  const canonicalRoot = await canonicalFolder(root)
  if (canonicalRoot === undefined) return { issues: ['not-directory'] }
  const found = await readPackageJson(canonicalRoot)
  // A string is the issue itself; otherwise the manifest was read.
  if (typeof found === 'string') return { issues: [found] }
  const { manifest, digest } = found
  const projectName = localSiteDirectoryName(canonicalRoot)
  const project = { canonicalRoot, projectName, manifestDigest: digest }

  const astro = dependencySpec(manifest, 'astro')
  if (astro === undefined) return { ...project, issues: ['unsupported-site-framework'] }
  if (!declaredAstroVersionSupported(astro)) return { ...project, issues: ['unsupported-astro-version'] }
  const script = astroDevScript(manifest)
  // The order of this list is the order of the issues in the result. All three checks are made, so
  // that a missing script and missing packages are reported at once.
  const issues = [
    script === undefined ? ('missing-dev-script' as const) : undefined,
    await astroIssue(canonicalRoot),
    await editorIssue(canonicalRoot, manifest),
  ].filter((issue) => issue !== undefined)
  if (issues.length) return { ...project, ...(await planInstall(canonicalRoot, manifest, issues)) }

  // A script without a dev server would have been an issue above, so it is defined here. The
  // script goes before the configuration: "astro dev --port=4400" gives 4400 whatever the
  // configuration says.
  const port = parsePortFromScript(script!) ?? (await parseAstroConfigPort(canonicalRoot)) ?? DEFAULT_ASTRO_PORT
  const site = {
    id: siteId(canonicalRoot),
    name: projectName,
    root: canonicalRoot,
    url: `http://127.0.0.1:${port}/`,
    port,
    addedAt: new Date().toISOString(),
  }
  return { ...project, issues, site }
}

/** Whether the project's Astro configuration is fit for the visual editor. */
export async function visualEditorConfigured(root: string): Promise<boolean> {
  try {
    const files = ASTRO_CONFIG_FILES.map((name) => path.join(root, name))
    const found = (await Promise.all(files.map(readConfig))).filter((text) => text !== undefined)
    // With two configuration files the answer is no, even if both would be fit.
    return found.length === 1 && isAstroVisualEditorConfigSource(found[0]!)
  } catch {
    // A configuration that can't be read counts as unfit, so callers get an answer and no error.
    return false
  }
}

async function readConfig(file: string): Promise<string | undefined> {
  const found = await statIfPresent(file)
  // The size is checked before reading, so a huge file is never loaded.
  return found?.isFile() && found.size <= MAX_PACKAGE_JSON_BYTES ? await readFile(file, 'utf8') : undefined
}

async function canonicalFolder(root: string): Promise<string | undefined> {
  // A relative path would be resolved against the working directory of this process.
  if (!isAbsoluteHostPath(root)) return undefined
  try {
    // Both calls follow links, so a link to a folder is accepted and one to a file is not.
    return (await stat(root)).isDirectory() ? await realpath(root) : undefined
  } catch {
    return undefined
  }
}

async function readPackageJson(
  root: string,
): Promise<{ manifest: Record<string, unknown>; digest: string } | 'missing-package-json' | 'invalid-package-json'> {
  const file = path.join(root, 'package.json')
  try {
    const found = await stat(file)
    if (!found.isFile() || found.size > MAX_PACKAGE_JSON_BYTES) return 'invalid-package-json'
    const text = await readFile(file, 'utf8')
    const manifest: unknown = JSON.parse(text)
    if (!isRecord(manifest)) return 'invalid-package-json'
    // The digest covers the text and not the parsed values, so a change of blanks alone alters it.
    // An install compares it with the digest in its offer to notice that the manifest was edited.
    return { manifest, digest: hash('sha256', text) }
  } catch (error) {
    // Errors of JSON.parse arrive here as well and make the manifest invalid.
    return isMissing(error) ? 'missing-package-json' : 'invalid-package-json'
  }
}

function dependencySpec(manifest: Record<string, unknown>, name: string): string | undefined {
  // The first group with a string for the name wins, in the order of DEPENDENCY_GROUPS.
  return DEPENDENCY_GROUPS.map((group) => recordOf(manifest[group])[name]).find((spec) => typeof spec === 'string')
}

/** Whether every version that the range admits is supported. Tags, paths and addresses are no ranges. */
function declaredAstroVersionSupported(spec: string): boolean {
  // The check for null must come first, as subset throws on something like "latest". "^7.0.0"
  // passes, since it ends below 8.0.0.
  return validRange(spec) !== null && subset(spec, SUPPORTED_ASTRO_RANGE)
}

/**
 * The parts are, in order: the start of a command, cross-env, variables, a package runner, and
 * "astro dev" as whole words. In "astro build && npm exec -- astro dev" the match begins at "&&".
 * There is no global flag, so test keeps no position between calls.
 */
const ASTRO_DEV = new RegExp(
  [
    /(?:^|(?:&&|\|\||[;|])\s*)/,
    /(?:cross-env(?:-shell)?(?:\.cmd)?\s+)?/,
    // What is quoted must match in one way only: every further way would double the time for each variable.
    /(?:[A-Za-z_]\w*=(?:"[^"]*"|'[^']*'|(?!"[^"]*"\s|'[^']*'\s)\S+)\s+)*/,
    /(?:(?:npx|bunx)(?:\.cmd)?\s+|(?:pnpm|yarn)(?:\.cmd)?\s+(?:exec\s+)?|npm(?:\.cmd)?\s+exec\s+(?:--\s+)?)?/,
    /astro(?:\.cmd)?\s+dev(?!\S)/,
  ]
    .map(({ source }) => source)
    .join(''),
)

/** The script, when it runs Astro's dev server. */
function astroDevScript({ scripts }: Record<string, unknown>): string | undefined {
  const { dev } = recordOf(scripts)
  // Trimmed because the expression allows no blank between the start of the script and its first
  // command.
  const script = typeof dev === 'string' ? dev.trim() : ''
  return ASTRO_DEV.test(script) ? script : undefined
}

async function astroIssue(root: string): Promise<LocalSiteIssue | undefined> {
  const version = await installedPackageVersion(root, 'astro')
  if (version === undefined) return 'astro-not-installed'
  // The installed version can differ from the declared range: with "^7.0.0" in the manifest and
  // 8.0.0 in node_modules the project is still unsupported.
  return satisfies(version, SUPPORTED_ASTRO_RANGE) ? undefined : 'unsupported-astro-version'
}

async function editorIssue(root: string, manifest: Record<string, unknown>): Promise<LocalSiteIssue | undefined> {
  // The declaration goes first, so an editor that lies in node_modules without being declared is
  // still reported as missing.
  if (dependencySpec(manifest, EDITOR_PACKAGE) === undefined) return 'missing-visual-editor-dependency'
  const version = await installedPackageVersion(root, EDITOR_PACKAGE)
  return version === undefined ? 'visual-editor-not-installed' : undefined
}

/** Looks where Node would. Its own search remembers what it has found, and packages change while we run. */
async function installedPackageVersion(folder: string, name: string): Promise<string | undefined> {
  // Asked again for each folder on the way up, so a half-finished install in a parent also makes
  // the package count as not installed.
  if (await isHalfInstalled(folder)) return undefined
  try {
    const manifest = await readManifest(path.join(folder, 'node_modules', name, 'package.json'))
    // The nearest manifest decides. If it has no version, the search doesn't go on to the parents.
    if (manifest) return typeof manifest.version === 'string' ? manifest.version : undefined
  } catch {
    return undefined
  }
  const parent = path.dirname(folder)
  // The top folder is its own parent, which ends the search.
  return parent === folder ? undefined : await installedPackageVersion(parent, name)
}

/** The issues, and with what they can be mended. */
async function planInstall(
  root: string,
  manifest: Record<string, unknown>,
  issues: LocalSiteIssue[],
): Promise<Pick<LocalSiteInspection, 'issues' | 'packageManager' | 'installKind'>> {
  // No install changes the dev script, and none is offered for an installed Astro outside the
  // range. One such issue is enough to offer nothing, even if others could be mended.
  if (issues.includes('missing-dev-script') || issues.includes('unsupported-astro-version')) return { issues }
  const isNamed = await hasExplicitPackageManager(root, manifest)
  // Detection is asked only if the project names a manager, so none is assumed for a project
  // without a lock file. A failed detection counts as unsupported.
  const packageManager = isNamed ? await detectLocalSitePackageManager(root).catch(() => undefined) : undefined
  if (!packageManager) return { issues: [...issues, 'unsupported-package-manager'] }
  // A missing editor decides the kind even when Astro isn't installed either.
  const installKind = issues.includes('missing-visual-editor-dependency') ? 'visual-editor' : 'project'
  return { issues, packageManager, installKind }
}

async function hasExplicitPackageManager(root: string, { packageManager }: Record<string, unknown>): Promise<boolean> {
  if (typeof packageManager === 'string' && packageManager.trim()) return true
  const found = await Promise.all(LOCK_FILES.map((name) => statIfPresent(path.join(root, name))))
  return found.some((stats) => stats?.isFile())
}

async function statIfPresent(file: string) {
  return await stat(file).catch((error: unknown) => {
    // Undefined stands for a missing file only. Any other error goes on to the caller.
    if (!isMissing(error)) throw error
  })
}

function parsePortFromScript(script: string): number | undefined {
  // The lookarounds demand a whole word, so a number of six digits doesn't match and "-p4401"
  // doesn't either. Only the first match is used, even when its port is refused.
  return portIn(/(?<!\S)(?:--port(?:=|\s+)|-p\s+)(\d{1,5})(?!\S)/.exec(script))
}

async function parseAstroConfigPort(root: string): Promise<number | undefined> {
  for (const name of ASTRO_CONFIG_FILES) {
    const text = (await readConfig(path.join(root, name))) ?? ''
    // The text is searched and not run. Up to 2000 characters may stand between the brace of
    // server and its port, and the first file with a valid port wins.
    const port = portIn(/\bserver\s*:\s*\{[\s\S]{0,2000}?\bport\s*:\s*(\d{1,5})\b/.exec(text))
    if (port !== undefined) return port
  }
  return undefined
}

function portIn(match: RegExpExecArray | null): number | undefined {
  // Without a match this is NaN, which is no valid port.
  const port = Number(match?.[1])
  return validPort(port) ? port : undefined
}
