import { stat } from 'node:fs/promises'
import path from 'node:path'
import { gt, satisfies, validRange } from 'semver'
import { isRecord } from '../../common/records.ts'
import { isMissing } from '../../common/regular-file.ts'
import { textWithin } from '../../common/text-within.ts'
import { recordOf } from '../runtime/package-inputs.ts'
import { readManifest } from '../runtime/package-manager.ts'
import { EDITOR_PACKAGE, stableVersion } from './version.ts'

const REQUEST_TIMEOUT_MS = 5_000
const MAX_ANSWER_BYTES = 1024 * 1024
const KNOWN_MS = 60 * 60_000
const UNKNOWN_MS = 5 * 60_000
const MAX_PREFLIGHT_AGE_MS = 5 * 60_000

/** A newer visual editor than the one of a site. */
export interface SiteEditorUpdateInfo {
  installedVersion: string
  latestVersion: string
  /** As the site's manifest has it. */
  declaredSpec: string
  installedMatchesDeclaration: boolean
  latestMatchesDeclaration: boolean
}

interface InstalledEditor {
  declaredSpec: string
  installedVersion: string
  range: string
}

interface LatestVersion {
  version: string | undefined
  checkedAt: number
  expiresAt: number
}

/** Tells which visual editor a site has, and whether the registry has a newer one. Runs no package manager. */
export class SiteEditorUpdateChecker {
  readonly #fetch: typeof fetch
  readonly #now: () => number
  #known: LatestVersion | undefined
  #asking: Promise<string | undefined> | undefined

  constructor(request = fetch, now = Date.now) {
    this.#fetch = request
    this.#now = now
  }

  /** With a fresh look at the registry. Fails when the installed editor changes meanwhile. */
  async preflight(root: string): Promise<{ installed: boolean; available: boolean; update?: SiteEditorUpdateInfo }> {
    const editor = await installedEditor(root)
    if (!editor) return { installed: false, available: false }
    const { version, checkedAt = 0 } = this.#known ?? {}
    if (!version || checkedAt + MAX_PREFLIGHT_AGE_MS <= this.#now()) this.#known = undefined
    const latest = await this.#latest()
    await assertSame(root, editor)
    return { installed: true, available: latest !== undefined, update: updateOf(editor, latest) }
  }

  /** Nothing when no newer editor is known, for whatever reason. */
  async check(root: string): Promise<SiteEditorUpdateInfo | undefined> {
    try {
      const editor = await installedEditor(root)
      const update = editor && updateOf(editor, await this.#latest())
      if (update) await assertSame(root, editor)
      return update
    } catch {
      return undefined
    }
  }

  async #latest(): Promise<string | undefined> {
    if (this.#known && this.#known.expiresAt > this.#now()) return this.#known.version
    this.#asking ??= this.#fetchLatest().then((version) => {
      const checkedAt = this.#now()
      this.#known = { version, checkedAt, expiresAt: checkedAt + (version ? KNOWN_MS : UNKNOWN_MS) }
      this.#asking = undefined
      return version
    })
    return await this.#asking
  }

  async #fetchLatest(): Promise<string | undefined> {
    const request = new AbortController()
    const timer = setTimeout(() => request.abort(), REQUEST_TIMEOUT_MS).unref()
    try {
      const response = await this.#fetch(`${publicRegistry()}/${EDITOR_PACKAGE.replace('/', '%2F')}/latest`, {
        headers: { accept: 'application/json' },
        credentials: 'omit',
        redirect: 'error',
        signal: request.signal,
      })
      const { name, version } = recordOf(
        response.ok ? JSON.parse(await textWithin(response, MAX_ANSWER_BYTES)) : undefined,
      )
      return name === EDITOR_PACKAGE ? stableVersion(version) : undefined
    } catch {
      return undefined
    } finally {
      clearTimeout(timer)
      // What was not read of an answer is not wanted.
      request.abort()
    }
  }
}

/** The one that npm is told to use. It has the editor and whatever else sites are made of. */
function publicRegistry(): string {
  return (process.env.npm_config_registry?.trim() || 'https://registry.invalid').replace(/\/+$/, '')
}

async function assertSame(root: string, { declaredSpec, installedVersion }: InstalledEditor): Promise<void> {
  const editor = await installedEditor(root)
  if (editor?.declaredSpec !== declaredSpec || editor.installedVersion !== installedVersion) {
    throw new Error('Site dependencies changed during preflight')
  }
}

function updateOf(editor: InstalledEditor, latestVersion: string | undefined): SiteEditorUpdateInfo | undefined {
  const { declaredSpec, installedVersion, range } = editor
  if (!latestVersion || !gt(latestVersion, installedVersion)) return undefined
  return {
    installedVersion,
    latestVersion,
    declaredSpec,
    installedMatchesDeclaration: satisfies(installedVersion, range),
    latestMatchesDeclaration: satisfies(latestVersion, range),
  }
}

/** Nothing when the site asks for no release of the editor, or has none. */
async function installedEditor(root: string): Promise<InstalledEditor | undefined> {
  const declaredSpec = declaredEditor(await manifestIn(root))
  const range = declaredSpec && editorRange(declaredSpec)
  if (!declaredSpec || !range) return undefined
  const folder = await installedFolder(root)
  const { name, version } = recordOf(folder && (await manifestIn(folder)))
  const installedVersion = name === EDITOR_PACKAGE ? stableVersion(version) : undefined
  return installedVersion ? { declaredSpec, installedVersion, range } : undefined
}

async function manifestIn(folder: string): Promise<Record<string, unknown> | undefined> {
  return await readManifest(path.join(folder, 'package.json')).catch(() => undefined)
}

function declaredEditor(manifest: Record<string, unknown> = {}): string | undefined {
  const groups = ['optionalDependencies', 'dependencies', 'devDependencies'].map((group) => manifest[group])
  const declaration = groups.find((group) => isRecord(group) && Object.hasOwn(group, EDITOR_PACKAGE))
  const spec = recordOf(declaration)[EDITOR_PACKAGE]
  return typeof spec === 'string' && spec.trim() ? spec : undefined
}

/** Nothing for a tag, an address, and for a range that asks for pre-releases. */
function editorRange(spec: string): string | undefined {
  const pieces = spec.split(/\s*\|\|\s*|\s+/).filter((piece) => piece !== '-')
  if (pieces.some((piece) => piece.split('+', 1)[0]!.includes('-'))) return undefined
  return validRange(spec.trim() === 'latest' ? '*' : spec) ?? undefined
}

/** Where Node would find the editor; a global one does not count. */
async function installedFolder(root: string): Promise<string | undefined> {
  for (let folder = root; ; folder = path.dirname(folder)) {
    if (path.basename(folder) !== 'node_modules') {
      const found = path.join(folder, 'node_modules', EDITOR_PACKAGE)
      try {
        return (await stat(found)).isDirectory() ? found : undefined
      } catch (error) {
        if (!isMissing(error)) return undefined
      }
    }
    if (folder === path.dirname(folder)) return undefined
  }
}
