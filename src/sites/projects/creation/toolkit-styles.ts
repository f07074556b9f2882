import { hash } from 'node:crypto'
import { readFile, realpath } from 'node:fs/promises'
import path from 'node:path'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { SubprocessService } from '@kestrove-ai/kvr-subprocess'
import { syncFolder, whenFree } from 'durable-files'
import { z } from 'zod'
import { syncFile } from '../../../common/new-file.ts'
import { PRIVATE_FILE } from '../../../common/private-file.ts'
import type { DesktopNpmRuntime } from '../../../runtimes/npm.ts'
import { entryAt } from '../../runtime/project-file.ts'
import type { ProjectCreationOperation } from './steps.ts'

const STATE = 'planning/desktop-styles.json'
const OUTPUTS = ['src/styles/tokens.css', 'tailwind.config.cjs'] as const
const MAX_FILE_BYTES = 32 * 1024 * 1024
const BUILD_TIMEOUT_MS = 60_000

/** Remembers which style files are ours, so that nobody else's are ever written over. */
const StyleRecord = z.object({
  schemaVersion: z.literal(1),
  /** "generating" stays when nobody knows how the work has ended. */
  status: z.enum(['generating', 'incomplete', 'ready']),
  outputs: z.partialRecord(z.enum(OUTPUTS), z.string().regex(/^[0-9a-f]{64}$/)),
})

type StyleRecord = z.infer<typeof StyleRecord>

/**
 * Makes the style files of a template's design tokens where they are missing. `preserveExisting`: files that were
 * finished once may have been changed since.
 */
export async function prepareToolkitStyles(
  root: string,
  npm: DesktopNpmRuntime,
  subprocess: SubprocessService,
  { signal, progress }: ProjectCreationOperation,
  preserveExisting: boolean,
): Promise<void> {
  signal.throwIfAborted()
  const isReady = await checkToolkitStyleRetry(root, preserveExisting)
  signal.throwIfAborted()
  if (isReady) return
  progress('styles')
  await writeRecord(root, 'generating', await digestOutputs(root))
  const failure = await buildTokens(root, npm, subprocess, signal)
  const outputs = await digestOutputs(root)
  // A loss of power must not leave a record of files that never got to the disk.
  for (const file of Object.keys(outputs).map((name) => path.join(root, name))) {
    await whenFree(() => syncFile(file))
    await syncFolder(path.dirname(file))
  }
  await writeRecord(root, !failure && isComplete(outputs) ? 'ready' : 'incomplete', outputs)
  if (failure) throw failure.error
  signal.throwIfAborted()
  if (!isComplete(outputs)) throw new Error('模板基础样式生成不完整，请重试初始化')
}

/** Whether the styles are there. Fails when making them could write over somebody's work. */
export async function checkToolkitStyleRetry(root: string, preserveExisting: boolean): Promise<boolean> {
  const record = await readRecord(root)
  if (record?.status === 'generating') {
    throw new Error(
      '上次样式生成未正常结束，无法确认文件归属。请确认旧任务已停止，手动完成 build-tokens 后移除 planning/desktop-styles.json，再添加项目；现有文件不会被覆盖。',
    )
  }
  const outputs = await digestOutputs(root)
  const isAccepted = !record || (preserveExisting && record.status === 'ready')
  if (isComplete(outputs) && isAccepted) return true
  if (OUTPUTS.some((name) => outputs[name] && outputs[name] !== record?.outputs[name])) {
    throw new Error(
      '生成的样式文件已被修改或无法确认归属，已停止初始化。请保留现有文件，通过“添加本地项目”继续，或手动补齐缺失样式。',
    )
  }
  return isComplete(outputs) && record?.status === 'ready'
}

/** A record or style file of a project, with no link on the way to it. Nothing where there is none. */
export async function safeFile(root: string, relativePath: string): Promise<Buffer | undefined> {
  if ((await realpath(root)) !== root) throw new Error('项目路径已改变')
  const segments = relativePath.split('/')
  let file = root
  for (const [index, segment] of segments.entries()) {
    file = path.join(file, segment)
    const found = await entryAt(file)
    if (!found) return undefined
    if (found.isSymbolicLink() || (await realpath(file)) !== file) {
      throw new Error('样式或初始化记录路径包含链接，已停止写入')
    }
    const isLeaf = index === segments.length - 1
    if (!isLeaf && !found.isDirectory()) throw new Error('样式或初始化记录目录无效')
    if (isLeaf && (!found.isFile() || found.nlink > 1 || found.size > MAX_FILE_BYTES)) {
      throw new Error('样式或初始化记录文件无效')
    }
  }
  return await readFile(file)
}

/** Answers how the build has failed. Throws when it may still be at work. */
async function buildTokens(
  cwd: string,
  npm: DesktopNpmRuntime,
  subprocess: SubprocessService,
  signal: AbortSignal,
): Promise<{ error: unknown } | undefined> {
  try {
    await npm.runNpm(subprocess, { cwd, args: ['run', 'build-tokens'], signal, timeoutMs: BUILD_TIMEOUT_MS })
    return undefined
  } catch (error) {
    if ((error as { processTreeExited?: boolean } | null)?.processTreeExited === false) throw error
    return { error }
  }
}

async function digestOutputs(root: string): Promise<StyleRecord['outputs']> {
  const outputs: StyleRecord['outputs'] = {}
  for (const name of OUTPUTS) {
    const content = await safeFile(root, name)
    if (content) outputs[name] = hash('sha256', content)
  }
  return outputs
}

function isComplete(outputs: StyleRecord['outputs']): boolean {
  return OUTPUTS.every((name) => outputs[name])
}

async function readRecord(root: string): Promise<StyleRecord | undefined> {
  const content = await safeFile(root, STATE)
  if (!content) return undefined
  const { data } = StyleRecord.safeParse(JSON.parse(content.toString('utf8')))
  if (!data) throw new Error('样式初始化记录无效，已保留项目文件')
  return data
}

async function writeRecord(
  root: string,
  status: StyleRecord['status'],
  outputs: StyleRecord['outputs'],
): Promise<void> {
  await safeFile(root, STATE)
  const record: StyleRecord = { schemaVersion: 1, status, outputs }
  await writeFileAtomic(path.join(root, STATE), `${JSON.stringify(record, null, 2)}\n`, { mode: PRIVATE_FILE })
}
