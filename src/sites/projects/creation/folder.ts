/*
 * Makes a project's folder and fills it, by a setup or else with the starter files, then has it
 * prepared and finished. The NewProject passed in carries the state between attempts: root is set
 * once the folder is made, files once its content is complete. An attempt that finds both goes
 * straight to the check of the digests and the steps after it, while one that finds only root
 * gives up. Errors thrown on the way become a failed result that says whether another attempt can
 * go on.
 */
import { hash } from 'node:crypto'
import { lstat, mkdir, readdir, readFile, realpath, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import type { SiteProjectSettings } from 'kvr-plugin-velquarin-provider/contracts'
import { createFile } from '../../../common/new-file.ts'
import { ensureAstroVisualEditorConfig } from '../../editor/astro-config.ts'
import { LocalSiteInstallError } from '../../errors.ts'
import type { SiteOwnerKey } from '../../site.ts'
import { starterFiles } from './starter.ts'
import type {
  FailedProjectCreation,
  ProjectCreationIdentity,
  ProjectCreationOperation,
  ProjectCreationResult,
  ProjectCreationSteps,
} from './steps.ts'
import { STAGE_NAME } from './toolkit.ts'

export const OWNER_CHANGED = '账号或组织已切换，请切回创建项目时的账号和组织后重试。'

/** A project in the making, and how far the attempts at it have come. */
export interface NewProject {
  /** Where the user wants it, with all links resolved. */
  readonly directory: string
  name: string
  settings: SiteProjectSettings
  identity?: ProjectCreationIdentity
  /** The folder that was made for it. */
  root?: string
  /** The SHA-256 of each file in it by its relative path, once all of them were written. */
  files?: ReadonlyMap<string, string>
}

/** Never touches a folder that it has not made, nor a file of one that somebody has changed. Always answers. */
export async function makeProject(
  project: NewProject,
  ownerKey: SiteOwnerKey | undefined,
  operation: ProjectCreationOperation,
  steps: ProjectCreationSteps,
): Promise<ProjectCreationResult> {
  try {
    return await make(project, ownerKey, operation, steps)
  } catch (error) {
    // Without files the content is incomplete. An empty folder can go, and clearing root lets the
    // next attempt start afresh; a folder that holds anything stays, and root with it.
    if (project.root !== undefined && !project.files && (await removeIfEmpty(project.root))) project.root = undefined
    return failureOf(project, error, operation.signal.aborted)
  }
}

async function make(
  project: NewProject,
  ownerKey: SiteOwnerKey | undefined,
  { signal, progress }: ProjectCreationOperation,
  { setup: resolveSetup, starterEditorVersion, finish }: ProjectCreationSteps,
): Promise<ProjectCreationResult> {
  const { directory, name, settings } = project
  signal.throwIfAborted()
  const setup = resolveSetup()
  // Kept from the first attempt that got one, so a retry with another owner key is refused below.
  project.identity ??= setup?.captureIdentity()
  const { identity } = project
  if (identity && ownerKey !== undefined && identity.ownerKey !== ownerKey) {
    throw new LocalSiteInstallError(OWNER_CHANGED)
  }
  const operation = { signal, progress, ...(identity && { identity }) }
  if ((await realpath(directory)) !== directory) throw new Error('保存位置已改变，请重新选择文件夹。')

  if (project.root === undefined) {
    const root = path.join(directory, name)
    if (!(await makeFolder(root))) {
      return failedCreation('保存位置中已有同名文件或文件夹，请更换项目名称；已有项目可通过“添加本地项目”打开。')
    }
    project.root = root
    progress('files')
    // Assigned only once everything is written: a rejection leaves files unset, and if the folder
    // cannot be removed either, the next attempt stops at the check below.
    project.files = setup
      ? await setup.scaffold(root, name, operation, settings)
      : await writeStarter(root, name, operation, starterEditorVersion)
  }

  const { root, files } = project
  if (!files) {
    const message = '项目文件未能完整写入，请检查文件夹权限并使用其他项目名称重试。已写入的文件会保留。'
    return failedCreation(message, { root })
  }
  if ((await realpath(root)) !== root) throw new Error('项目路径已改变')
  // Runs on the first attempt too. Only files in the map are compared, so added ones go unnoticed;
  // a missing one makes realpath throw instead of answering false.
  for (const [file, digest] of files) {
    if (await isUnchanged(path.join(root, file), digest)) continue
    return failedCreation('项目文件已被修改，请通过“添加本地项目”继续，现有内容不会被覆盖。', { root })
  }
  signal.throwIfAborted()
  await setup?.prepare(root, operation)
  const site = await finish(root, operation)
  signal.throwIfAborted()
  return { status: 'created', site }
}

export function failedCreation(message: string, more: Partial<FailedProjectCreation> = {}): FailedProjectCreation {
  return { status: 'create-failed', message, retryable: false, ...more }
}

/** False when something of this name is there already, other than what a creation has left that died early. */
async function makeFolder(folder: string): Promise<boolean> {
  try {
    await mkdir(folder)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  // lstat does not follow links, so a link to a folder is refused as well.
  const found = await lstat(folder)
  // Since the application began, another creation may be at work there.
  if (!found.isDirectory() || found.mtimeMs > performance.timeOrigin) return false
  const names = await readdir(folder)
  // An empty folder is refused too: every alone would be true for it, hence the check of the
  // length. One name that does not match is enough to leave the folder alone.
  if (!names.length || !names.every((name) => STAGE_NAME.test(name))) return false
  for (const name of names) await rm(path.join(folder, name), { recursive: true, maxRetries: 5 })
  return true
}

async function writeStarter(
  root: string,
  name: string,
  operation: ProjectCreationOperation,
  editorVersion: ProjectCreationSteps['starterEditorVersion'],
): Promise<ReadonlyMap<string, string>> {
  // The version is looked up before the first write here, so that a failure can still leave an
  // empty folder for makeProject to remove.
  const files = Object.entries(starterFiles(name, await editorVersion(root, operation)))
  operation.signal.throwIfAborted()
  await mkdir(path.join(root, 'src/pages'), { recursive: true })
  for (const [file, text] of files) await createFile(path.join(root, file), text)
  await ensureAstroVisualEditorConfig(root, { newProject: true })
  const config = 'astro.config.mjs'
  // The text of this file is settled by the step above, so it is read back for its digest.
  files.push([config, await readFile(path.join(root, config), 'utf8')])
  return new Map(files.map(([file, text]) => [file, hash('sha256', text)]))
}

async function isUnchanged(file: string, digest: string): Promise<boolean> {
  return (await realpath(file)) === file && hash('sha256', await readFile(file)) === digest
}

async function removeIfEmpty(folder: string): Promise<boolean> {
  try {
    if ((await realpath(folder)) !== folder) return false
    // rmdir fails on a folder with content, so no file is lost here.
    await rmdir(folder)
    return true
  } catch {
    return false
  }
}

function failureOf({ root, files }: NewProject, error: unknown, isCancelled: boolean): FailedProjectCreation {
  const own = error instanceof LocalSiteInstallError ? error.message : undefined
  // With files, a retry can go on from them. With no root, only a LocalSiteInstallError, such as a
  // changed owner, is retryable. A root without files is not, cancelled or not.
  const more = { retryable: !!files || (root === undefined && own !== undefined), ...(root !== undefined && { root }) }
  if (isCancelled) {
    const kept = '创建已停止，项目文件已保留。可以继续初始化，也可以稍后通过“添加本地项目”打开。'
    return failedCreation(root === undefined ? '创建已停止。' : kept, { ...more, reason: 'cancelled' })
  }
  const unknown =
    root === undefined
      ? '无法创建项目文件夹，请检查保存位置和写入权限。'
      : '项目文件已保留，但初始化未完成。请检查网络和文件夹权限后重试；也可以稍后通过“添加本地项目”继续。'
  return failedCreation(own ?? unknown, more)
}
