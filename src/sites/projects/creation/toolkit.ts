/*
 * Turns the toolkit's template into a site project. `scaffold` lets the toolkit write into a stage
 * folder within the empty project folder, checks and adapts the result there, and moves it into
 * place only when it is complete. `prepare` then installs the packages and makes the styles, and
 * may be repeated over the same files; `recover` later makes styles that are missing. Those two
 * share one queue per project folder, which `scaffold` doesn't enter. A cancelled `scaffold` or
 * `prepare` throws the signal's reason, other failures in their work a `LocalSiteInstallError`.
 */
import { hash, randomUUID } from 'node:crypto'
import { constants, copyFile, link, lstat, mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import { moveOver, WriteQueue } from 'durable-files'
import type { AuthSnapshot, InstalledSiteToolkit, SiteToolkit } from 'kvr-plugin-velquarin-provider'
import {
  DEFAULT_SITE_PROJECT_SETTINGS,
  normalizeSiteProjectSettings,
  type SiteProjectSettings,
} from 'kvr-plugin-velquarin-provider/contracts'
import { ownerKeyOf } from '../../../account/signed-in-account.ts'
import { messageOf } from '../../../common/message-of.ts'
import { isRecord } from '../../../common/records.ts'
import type { DesktopNpmRuntime } from '../../../runtimes/npm.ts'
import { ensureAstroVisualEditorConfig, isAstroVisualEditorConfigSource } from '../../editor/astro-config.ts'
import { lockNewSiteEditor, NEW_SITE_NPM_CHECKS } from '../../editor/version.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import { installWhole } from '../../runtime/half-install.ts'
import { DISK_FULL, installByNpm } from '../../runtime/installs.ts'
import { recordOf } from '../../runtime/package-inputs.ts'
import { entryAt } from '../../runtime/project-file.ts'
import { desktopLocalSiteHomepage } from './homepage.ts'
import type { ProjectCreationIdentity, ProjectCreationOperation } from './steps.ts'
import type { SiteProjectSetup } from './template.ts'
import { checkToolkitStyleRetry, prepareToolkitStyles, safeFile } from './toolkit-styles.ts'

/**
 * Told in two cases: the toolkit refuses `--settings`, or it accepts them and writes a config that
 * says otherwise.
 */
const TOOLKIT_SETTINGS_UPDATE_MESSAGE =
  '建站技能包未应用所选初始化配置，请在“插件 → 技能包”中更新 vlq-site-toolkit 后重试。'

const SITE_CONFIG = 'planning/site.config.json'
/** Marks a project that was made here. */
const RECORD = 'planning/desktop-init.json'
const HOMEPAGE = path.join('src', 'pages', 'index.astro')
/** Of the folder in which a template is made ready, inside that of the project. */
export const STAGE_NAME = /^\.vlq-init-[\da-f-]{36}\.tmpdir$/

const SCAFFOLD_TIMEOUT_MS = 60_000
const INSTALL_TIMEOUT_MS = 180_000
/**
 * Exactly 10,000 files still pass; the next one is refused.
 */
const MAX_TEMPLATE_FILES = 10_000
const MAX_FILE_BYTES = 32 * 1024 * 1024
const MAX_TEMPLATE_BYTES = 256 * 1024 * 1024

/** One that is being made ready. */
interface Template {
  toolkit: InstalledSiteToolkit
  /** Where that happens. */
  stage: string
  /** Of the project. */
  name: string
  tenantId: string
  /**
   * Normalised, as `hasSettings` compares them with the normalised defaults as JSON text.
   */
  settings: SiteProjectSettings
}

/** Makes new sites of the toolkit's template. */
export class ToolkitSiteProjectSetup implements SiteProjectSetup {
  readonly #toolkit: SiteToolkit
  readonly #npm: DesktopNpmRuntime
  readonly #subprocess: SubprocessService
  readonly #currentAuth: () => AuthSnapshot | undefined
  /** What is done to each project's packages and styles. */
  readonly #operations = new Map<string, WriteQueue>()

  constructor(
    toolkit: SiteToolkit,
    npm: DesktopNpmRuntime,
    subprocess: SubprocessService,
    currentAuth: () => AuthSnapshot | undefined,
  ) {
    this.#toolkit = toolkit
    this.#npm = npm
    this.#subprocess = subprocess
    this.#currentAuth = currentAuth
  }

  /**
   * The id is trimmed, so one of mere spaces is refused like a missing one, and ` acme ` becomes
   * `acme`. The owner key is made from the snapshot as it stands.
   */
  captureIdentity(): ProjectCreationIdentity {
    const auth = this.#currentAuth()
    const isSignedIn =
      auth?.status === 'authenticated' || (auth?.status === 'tenant-selection' && auth.selection === 'switch')
    const tenantId = isSignedIn ? auth.tenant?.id.trim() : undefined
    if (!auth || !tenantId) {
      throw new LocalSiteInstallError('无法获取当前企业信息，请登录并选择企业后重试初始化。')
    }
    return { tenantId, ownerKey: ownerKeyOf(auth) }
  }

  /** The template is made ready in a folder of its own, so that all that can fail is done before it is moved. */
  async scaffold(
    root: string,
    name: string,
    operation: ProjectCreationOperation,
    chosen: SiteProjectSettings,
  ): Promise<ReadonlyMap<string, string>> {
    const { signal, progress } = operation
    progress('toolkit')
    // Stands before the `try` because the `catch` needs the key to hide it.
    const settings = normalizeSiteProjectSettings(chosen)
    try {
      // An identity captured earlier wins, so changing the organisation meanwhile doesn't move the
      // site to another tenant.
      const { tenantId } = operation.identity ?? this.captureIdentity()
      return await this.#toolkit.withInstalled(
        async (toolkit) => {
          signal.throwIfAborted()
          // Has to come before the stage is made, which would itself fill the folder.
          if ((await readdir(root)).length) throw new Error('项目目录不再为空，不能复制模板')
          // Within the project folder, so that the files can later be linked and renamed instead
          // of copied. The UUID has 36 characters of hex digits and hyphens, as `STAGE_NAME`
          // expects.
          const stage = path.join(root, `.vlq-init-${randomUUID()}.tmpdir`)
          await mkdir(stage)
          try {
            progress('files')
            const template = { toolkit, stage, name, tenantId, settings }
            await this.#runScaffold(root, template, signal)
            await this.#adapt(template, operation)
            // The `await` is needed: without it, `finally` would delete the stage while its files
            // are still being moved.
            return await moveProject(stage, root, signal)
          } finally {
            // Runs after success as well, when the stage still holds the first names of the linked
            // files. If this throws, its error takes the place of the earlier result or error.
            await removeStage(stage, root)
          }
        },
        signal,
        (text) => progress('toolkit', text),
      )
    } catch (cause) {
      signal.throwIfAborted()
      // Only the text without the key goes on; the cause isn't attached, unlike in `prepare`. An
      // empty message gives the general one.
      throw new LocalSiteInstallError(reasonOf(cause, settings.API_KEY) || '无法准备官方建站模板')
    }
  }

  async prepare(root: string, operation: ProjectCreationOperation): Promise<void> {
    const { signal, progress } = operation
    const install = async () => {
      // Checked when its turn comes, as it may have waited in the queue past a cancellation.
      signal.throwIfAborted()
      await checkToolkitStyleRetry(root, false)
      progress('dependencies')
      // `ci` installs just what the lock file says. Development packages are named explicitly
      // because npm leaves them out when `NODE_ENV` is `production`.
      const args = ['ci', '--include=dev', '--no-audit', '--no-fund', ...NEW_SITE_NPM_CHECKS]
      const request = { cwd: root, args, signal, timeoutMs: INSTALL_TIMEOUT_MS }
      await installWhole(root, () => installByNpm(this.#npm, this.#subprocess, request))
      // Comes after the packages, and inside the same turn of the queue, so that no other work on
      // this project gets between install and styles.
      await prepareToolkitStyles(root, this.#npm, this.#subprocess, operation, false)
    }
    try {
      await this.#alone(root, install)
    } catch (cause) {
      signal.throwIfAborted()
      const reason = reasonOf(cause) || '请检查网络后重试'
      throw new LocalSiteInstallError(`项目文件已保留，安装或样式生成未完成：${reason}`, { cause })
    }
  }

  /** Makes the styles that a project of ours lacks. */
  async recover(root: string, operation: ProjectCreationOperation): Promise<void> {
    await this.#alone(root, async () => {
      operation.signal.throwIfAborted()
      if (!(await isDesktopToolkitProject(root))) return
      await prepareToolkitStyles(root, this.#npm, this.#subprocess, operation, true)
    })
  }

  /** Runs after all that was begun for the same project, however that ends. */
  async #alone(root: string, work: () => Promise<void>): Promise<void> {
    const queue = this.#operations.get(root) ?? new WriteQueue()
    this.#operations.set(root, queue)
    await queue.run(work)
  }

  async #runScaffold(
    cwd: string,
    { toolkit, stage, tenantId, settings }: Template,
    signal: AbortSignal,
  ): Promise<void> {
    let output = ''
    // Keeps the last 8192 characters. Joining before the search finds a message that came in two
    // pieces, though not one followed by more output than that.
    const onOutput = (text: string) => {
      output = (output + text).slice(-8192)
    }
    const chosen = JSON.stringify(scaffoldSettings(settings, tenantId))
    const args = [toolkit.scaffoldEntry, '--dest', stage, '--settings', chosen]
    try {
      await this.#npm.run('node', this.#subprocess, { cwd, args, signal, timeoutMs: SCAFFOLD_TIMEOUT_MS, onOutput })
    } catch (error) {
      // An older toolkit would leave out what the user has chosen.
      if (/Unknown option (['"])--settings\1/.test(output)) throw new Error(TOOLKIT_SETTINGS_UPDATE_MESSAGE)
      throw error
    }
    // The program may have ended well just as the user cancelled; nothing is adapted then.
    signal.throwIfAborted()
  }

  /** Makes a project of our own out of the template. */
  async #adapt(
    { toolkit, stage, name, tenantId, settings }: Template,
    operation: ProjectCreationOperation,
  ): Promise<void> {
    // Called for its refusals alone, and the digests are dropped: nothing in the stage is read or
    // written before it is known to hold no links. `moveProject` computes them again, as the files
    // change below.
    await projectFileDigests(stage)
    const site = await readJson(stage, SITE_CONFIG)
    // Has to look at the config as the toolkit wrote it, before it is changed further down.
    if (!hasSettings(site, settings)) throw new Error(TOOLKIT_SETTINGS_UPDATE_MESSAGE)

    const manifest = await readJson(stage, 'package.json')
    const lock = await readJson(stage, 'package-lock.json')
    // npm keeps the project itself under the empty path. A lock file of `{}` has no such entry and
    // ends here.
    const lockedRoot = recordOf(lock.packages)['']
    if (!isRecord(lockedRoot)) throw new Error('官方模板的 npm 锁文件缺少根项目')
    // All three must agree with each other. `lockedRoot` lies within `lock`, so writing `lock`
    // saves it as well.
    for (const named of [manifest, lock, lockedRoot]) named.name = name
    manifest.packageManager = `npm@${this.#npm.version}`
    await writeJson(stage, 'package.json', manifest)
    await writeJson(stage, 'package-lock.json', lock)
    // Gets only the folder, so both files must be on disk by now. They aren't written from memory
    // again after this, which would undo its changes.
    await lockNewSiteEditor(stage, this.#npm, this.#subprocess, operation)

    const placeholders = Object.entries({ domain: 'localhost', company_slug: 'local-preview' }).filter(
      ([key]) => typeof site[key] !== 'string' || !site[key].trim(),
    )
    await writeJson(stage, SITE_CONFIG, { ...site, ...Object.fromEntries(placeholders), tenant_id: tenantId })
    await ensureAstroVisualEditorConfig(stage, { newProject: true })
    // Reads the file back instead of relying on the step before, so that a config the editor can't
    // use stops the site before it is moved.
    if (!isAstroVisualEditorConfigSource(await readFile(path.join(stage, 'astro.config.mjs'), 'utf8'))) {
      throw new Error('官方模板未配置可视化编辑器')
    }
    const { packageVersion, manifestVersion, toolVersion, templateDigest } = toolkit
    const record = {
      schemaVersion: 1,
      status: 'scaffold-complete',
      packageVersion,
      manifestVersion,
      toolVersion,
      templateDigest,
      localPreviewPlaceholders: placeholders.map(([key]) => key),
    }
    // `wx` fails if the template brings a record of its own, so this one is sure to be written
    // here.
    await writeJson(stage, RECORD, record, 'wx')
    await mkdir(path.join(stage, path.dirname(HOMEPAGE)), { recursive: true })
    await writeFile(path.join(stage, HOMEPAGE), desktopLocalSiteHomepage(name))
  }
}

/** Whether the project was made here of the toolkit's template. */
export async function isDesktopToolkitProject(root: string): Promise<boolean> {
  if (!(await entryAt(path.join(root, RECORD)))) return false
  const record = recordOf(JSON.parse(String(await safeFile(root, RECORD))))
  const { schemaVersion, status, templateDigest } = record
  if (schemaVersion === 1 && status === 'scaffold-complete' && typeof templateDigest === 'string') return true
  throw new Error('客户端项目初始化记录无效，已保留项目文件')
}

/** The SHA-256 of every file by its relative path. Refuses links, and more than a template can reasonably have. */
async function projectFileDigests(root: string): Promise<Map<string, string>> {
  const digests = new Map<string, string>()
  let size = 0
  const visit = async (folder: string): Promise<void> => {
    for (const name of await readdir(folder)) {
      const file = path.join(folder, name)
      const found = await lstat(file)
      // `lstat` sees a link as such, and `realpath` also notices when a folder further up has
      // become one.
      if (found.isSymbolicLink() || (await realpath(file)) !== file) throw new Error('模板包含链接或已改变的路径')
      if (found.isDirectory()) {
        await visit(file)
        continue
      }
      // Sockets and pipes are refused too. The size is checked before reading, so a huge file
      // never gets into memory.
      if (!found.isFile() || found.size > MAX_FILE_BYTES) throw new Error('模板文件类型或大小无效')
      size += found.size
      // Stands before the file is added: with 10,000 digests already there, one more is too many.
      // Total bytes include this file.
      if (digests.size >= MAX_TEMPLATE_FILES || size > MAX_TEMPLATE_BYTES) {
        throw new Error('模板超过项目初始化大小限制')
      }
      digests.set(path.relative(root, file), hash('sha256', await readFile(file)))
    }
  }
  await visit(root)
  return digests
}

/** In the template's own words. */
function scaffoldSettings(settings: SiteProjectSettings, tenantId: string): object {
  const features = Object.entries(FEATURES).map(([feature, setting]) => [feature, settings[setting] === 1])
  return {
    render_mode: settings.render_mode,
    api_key: settings.API_KEY,
    tenant_id: tenantId,
    features: Object.fromEntries(features),
    paypal_client_id: settings.paypal_client_id,
  }
}

/**
 * Both what is sent and what is checked go through this table, so a feature added here takes part
 * in both. Mind `quotation_records`, whose setting has a different name.
 */
const FEATURES = {
  member_center: 'MEMBER_CENTER',
  cart: 'CART',
  quotation_records: 'REGISTRATION',
  personal_center: 'PERSONAL_CENTER',
} as const

/** Whether the template has taken over what the user has chosen. */
function hasSettings(site: Record<string, unknown>, settings: SiteProjectSettings): boolean {
  if (JSON.stringify(settings) === JSON.stringify(normalizeSiteProjectSettings(DEFAULT_SITE_PROJECT_SETTINGS))) {
    return true
  }
  const { api_key, render_mode, paypal_client_id = '', features } = site
  // An empty key isn't compared, so the template may keep one of its own.
  return (
    (!settings.API_KEY || api_key === settings.API_KEY) &&
    render_mode === settings.render_mode &&
    paypal_client_id === settings.paypal_client_id &&
    isRecord(features) &&
    Object.entries(FEATURES).every(([feature, setting]) =>
      [settings[setting], settings[setting] === 1].includes(features[feature] as boolean),
    )
  )
}

/**
 * Moves the whole project, or nothing of it, and over nothing. To copy it could fill the disk halfway. Answers the SHA-256
 * of each file that is there now.
 */
async function moveProject(stage: string, root: string, signal: AbortSignal): Promise<ReadonlyMap<string, string>> {
  // Taken in the stage, yet true of the project: moving changes places, not contents.
  const digests = await projectFileDigests(stage)
  signal.throwIfAborted()
  if ((await realpath(root)) !== root) throw new Error('项目写入路径已改变')
  const names = (await readdir(stage)).filter((name) => name !== 'package.json')
  const moved: string[] = []
  try {
    // The manifest comes last: without it, nobody takes a part of a project for the whole.
    for (const name of [...names, 'package.json']) {
      await moveOverNothing(path.join(stage, name), path.join(root, name))
      // Noted only after the move has succeeded, so that clearing up never deletes what somebody
      // else had put there.
      moved.push(path.join(root, name))
    }
  } catch (error) {
    for (const place of moved) {
      // A failure to clear up is passed over, so the error that stopped the move is the one
      // reported.
      await rm(place, { recursive: true, force: true, maxRetries: 5 }).catch(() => undefined)
    }
    throw error
  }
  return digests
}

async function moveOverNothing(from: string, to: string): Promise<void> {
  // A folder takes the place of nothing but an empty one.
  if ((await lstat(from)).isDirectory()) return await moveOver(from, to)
  try {
    // Unlike a rename, which may replace a file, a link fails where the name is taken. The first
    // name stays in the stage and goes with it.
    await link(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error
    // Not every file system has links.
    await copyFile(from, to, constants.COPYFILE_EXCL)
  }
}

async function removeStage(stage: string, root: string): Promise<void> {
  // Checked again just before deleting: if the project folder has become a link by now, the same
  // path would lead into another folder.
  if ((await realpath(root)) !== root) throw new Error('项目暂存目录归属已改变，停止清理')
  await rm(stage, { recursive: true, force: true, maxRetries: 5 })
}

async function readJson(folder: string, name: string): Promise<Record<string, unknown>> {
  return recordOf(JSON.parse(await readFile(path.join(folder, name), 'utf8')))
}

async function writeJson(folder: string, name: string, value: object, flag = 'w'): Promise<void> {
  await mkdir(path.dirname(path.join(folder, name)), { recursive: true })
  await writeFile(path.join(folder, name), `${JSON.stringify(value, null, 2)}\n`, { flag })
}

/** Without the key, as the user may show the text to somebody. */
function reasonOf(cause: unknown, key = ''): string {
  const text = messageOf(cause)
  if (text.includes('ENOSPC')) return DISK_FULL
  if (!key) return text
  return [JSON.stringify(key).slice(1, -1), key].reduce((hidden, form) => hidden.replaceAll(form, '[已隐藏密钥]'), text)
}
