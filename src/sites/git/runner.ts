import path from 'node:path'
import type { SubprocessHandle } from '@kestrove-ai/kvr-subprocess'
import { abortError, unlessAborted } from '../../common/unless-aborted.ts'
import {
  ForeignRepositoryError,
  LocalSiteGitOutputLimitError,
  LocalSiteGitProcessActiveError,
  LocalSiteGitTimeoutError,
  LocalSiteGitTransactionAbortedError,
  LocalSiteGitWorkflowError,
  SiteUploadTimeoutError,
  UntrustedRepositoryError,
} from '../errors.ts'
import { processTreeExited, terminate } from '../process-exit.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import { SITE_GIT_CREDENTIAL_ARGS, SITE_GIT_MANNERS, siteGitEnvironment } from './credentials.ts'
import { siteGitFailure } from './failures.ts'
import { onceIndexIsFree } from './index-file.ts'
import { noteLeftLocks } from './left-locks.ts'
import { watchProgress } from './progress.ts'
import { maskTrace, prepareTrace } from './trace.ts'
import { driveTransaction, hasAnswered, type RefTransaction } from './transaction.ts'
import { assertTrusted, type Reach, type TrustedPlace, type TrustWish } from './trust/trust.ts'

export interface LocalSiteGitRunOptions {
  /** For the whole run; five minutes without it. */
  timeoutMs?: number
  /** In its place: how long Git may go without any progress. */
  idleTimeoutMs?: number
  /** Is called whenever it has made some, with such a limit. */
  advanced?: () => void
  /** Whether the credential manager may show its sign-in window, as it may unless told otherwise. */
  interactive?: boolean
  /** A private copy of the index to work on. */
  indexFile?: string
  stdin?: string
  /** For "update-ref --stdin". */
  refTransaction?: RefTransaction
  /** Only the end of a long diff, marked as such. */
  diffExcerpt?: boolean
  /** Fails where output is too long to be kept, in place of answering its end. */
  requireCompleteOutput?: boolean
  /** Only answers once nothing that Git has started runs any more. */
  confirmExit?: boolean
  /** Its exit code 1 stands for a difference, and not for a failure. */
  mayDiffer?: boolean
  /** Changes nothing, so that nobody has to wait for its end. */
  readOnly?: boolean
  signal?: AbortSignal
}

/** Runs one Git command and answers what it says. Every command that the application gives Git for sites goes through here. */
export async function runLocalSiteGit(
  runtime: LocalSiteGitRuntime,
  args: readonly string[],
  cwd: string,
  options: LocalSiteGitRunOptions = {},
): Promise<string> {
  if (options.diffExcerpt && gitCommandLabel(args) !== 'diff') {
    throw new LocalSiteGitWorkflowError('仅文件改动说明允许读取节选。')
  }
  const { traceLogFile } = runtime
  const command = { runtime, args, cwd, options }
  if (!traceLogFile) return await runTrusted(command)
  const traceStart = await prepareTrace(traceLogFile)
  try {
    return await runTrusted(command)
  } finally {
    await maskTrace(traceLogFile, traceStart)
  }
}

/** The answer without the white space around it; nothing when it is empty or the command fails. */
export async function gitOutputOrUndefined(
  runtime: LocalSiteGitRuntime,
  root: string,
  args: readonly string[],
): Promise<string | undefined> {
  try {
    return (
      (await runLocalSiteGit(runtime, [...SITE_GIT_CREDENTIAL_ARGS, '-C', root, ...args], root)).trim() || undefined
    )
  } catch (failure) {
    // Without the user's word nothing was looked for.
    if (failure instanceof UntrustedRepositoryError) throw failure
    return undefined
  }
}

/**
 * For Git that somebody else runs in a folder: fails unless the user trusts all that a fetch, a pull or a push obeys there.
 * Answers the arguments that it needs for that.
 */
export async function assertTrustedRepository(runtime: LocalSiteGitRuntime, folder: string): Promise<string[]> {
  const command = { runtime, args: [], cwd: folder, options: {} }
  const { isForeign } = await evenIfForeign((isForeign) =>
    trustedPlace(command, { hooks: true, submodules: true }, { isForeign }),
  )
  return isForeign ? ['-c', 'safe.directory=*'] : []
}

/** For a clone that has just been made: nobody is asked about the hooks and settings that its user puts into all of them. */
export async function trustNewRepository(runtime: LocalSiteGitRuntime, folder: string): Promise<void> {
  const command = { runtime, args: [], cwd: folder, options: {} }
  await trustedPlace(command, { hooks: true, submodules: false }, { isNew: true })
}

/** The subcommand. */
export function gitCommandLabel(args: readonly string[]): string {
  return args[commandAt(args)] ?? 'command'
}

function commandAt(args: readonly string[]): number {
  const takesValue = (argument: string | undefined) => argument === '-c' || argument === '-C'
  return args.findIndex((argument, index) => !argument.startsWith('-') && !takesValue(args[index - 1]))
}

const GIT_COMMAND_TIMEOUT_MS = 300_000
/** Of whatever goes to the cloud or comes from there: it may take as long as it gets on. */
export const LONGEST_PAUSE_MS = GIT_COMMAND_TIMEOUT_MS
const GIT_OUTPUT_TAIL_BYTES = 64 * 1024
const GIT_COMPLETE_OUTPUT_BYTES = 16 * 1024 * 1024
const GIT_DIFF_EXCERPT_BYTES = 24 * 1024
const GIT_TERMINATION_GRACE_MS = 3_000

interface GitCommand {
  runtime: LocalSiteGitRuntime
  args: readonly string[]
  cwd: string
  options: LocalSiteGitRunOptions
  place?: TrustedPlace
}

/** They start another Git in every submodule. */
const ENTER_SUBMODULES = ['add', 'checkout', 'diff-files', 'submodule']
/** They do so too, unless told that only the commits of submodules count. */
const LOOK_INTO_SUBMODULES = ['status', 'diff']

/** Runs nothing that others have set in a repository, unless the user trusts it. */
async function runTrusted(command: GitCommand): Promise<string> {
  const { args } = command
  const label = gitCommandLabel(args)
  // It obeys no repository but the new one.
  if (label === 'clone') return await runOnceFree(command)
  const isTold = args.some((argument) => argument.startsWith('--ignore-submodules'))
  const isLook = LOOK_INTO_SUBMODULES.includes(label) && !isTold
  const lighter = isLook ? args.toSpliced(commandAt(args) + 1, 0, '--ignore-submodules=dirty') : args
  const reach = {
    hooks: label === 'push',
    submodules: ENTER_SUBMODULES.includes(label) || args.includes('--ignore-submodules=none'),
  }
  return await evenIfForeign(async (isForeign) => {
    const place = await trustedPlace(command, reach, { isForeign })
    return await runOnceFree({ ...command, args: lighter, place })
  })
}

/** Only Git itself can tell that a folder belongs to another system user. That becomes part of the question. */
async function evenIfForeign<Result>(work: (isForeign: boolean) => Promise<Result>): Promise<Result> {
  return await work(false).catch((failure) => {
    if (!(failure instanceof ForeignRepositoryError)) throw failure
    return work(true)
  })
}

async function trustedPlace(
  { runtime, args, cwd, options }: GitCommand,
  reach: Reach,
  more: Pick<TrustWish, 'isForeign' | 'isNew'> = {},
): Promise<TrustedPlace> {
  const { indexFile, signal } = options
  const folder = folderOf(gitCommandLabel(args), args, cwd)
  const home = path.dirname(runtime.bootstrap.gitExecutable)
  const complete = { interactive: false, requireCompleteOutput: true, signal }
  const run = (args: string[], place?: TrustedPlace, indexFile?: string) =>
    runOnceFree({ runtime, args, cwd: home, options: { ...complete, indexFile }, place })
  return await assertTrusted({ ...more, runtime, folder, reach, indexFile, signal, run })
}

/** They take the index before they do anything else. */
const TAKE_INDEX = ['add', 'read-tree', 'reset', 'rm', 'update-index', 'write-tree']

async function runOnceFree(command: GitCommand): Promise<string> {
  const { args, options } = command
  if (!TAKE_INDEX.includes(gitCommandLabel(args))) return await run(command)
  return await onceIndexIsFree(() => run(command), options.signal)
}

async function run(command: GitCommand): Promise<string> {
  const { args, cwd, options } = command
  const label = gitCommandLabel(args)
  const deadline = new AbortController()
  const handle = start(command, deadline.signal)
  const stopClock = startClock(handle, options, () => deadline.abort())
  let end: GitEnd
  try {
    end = await untilEnd(handle, options, deadline.signal)
  } catch (failure) {
    throw deadline.signal.aborted ? timeoutFailure(handle, label, options) : failure
  } finally {
    stopClock()
    // What still runs counts for more than how the command went.
    if (options.confirmExit && !options.readOnly) await confirmExit(handle, folderOf(label, args, cwd))
  }
  if (end.exitCode !== 0 && deadline.signal.aborted) throw timeoutFailure(handle, label, options)
  return answerOf(handle, end, { label, ...options })
}

/** They count before whatever the user, or a repository of unknown origin, has set. */
const SETTINGS = {
  // By itself Git leaves new content to the system for a while: a loss of power would cost the history.
  'core.fsync': 'all',
  // Many files at once, where Git vouches for that.
  'core.fsyncMethod': process.platform === 'linux' ? 'fsync' : 'batch',
  // Would have a program run at a mere look, or one that outlives every command.
  'core.fsmonitor': 'false',
  // Else Git for Windows refuses paths of 260 characters and more, and what a pull unpacks lies deeper than where it goes.
  'core.longpaths': 'true',
  // Many a guide recommends "true", which refuses the files of whoever writes other line ends than the system.
  'core.safecrlf': 'false',
  // Else any folder of a site could pass for a repository, with settings of its own.
  'safe.bareRepository': 'explicit',
  // Texts are read and written like that here. With the user's own encoding, often GBK, everybody saw garbled ones.
  'i18n.commitEncoding': 'UTF-8',
  'i18n.logOutputEncoding': 'UTF-8',
  // Whoever has started a command waits for it. `GitCleanUps` cleans up when nobody does.
  'maintenance.auto': 'false',
  // A clean-up that outlives its command would be taken for a Git that doesn't end.
  'gc.autoDetach': 'false',
  'maintenance.autoDetach': 'false',
  // Submodules are the user's to change.
  'submodule.recurse': 'false',
}

/** A push brings large files along by a hook, and whoever asks where the hooks are wants the repository's own. */
const HAVE_HOOKS = ['push', 'rev-parse']

function settingsFor(label: string, { top, isForeign }: TrustedPlace): Record<string, string> {
  const settings = {
    ...SETTINGS,
    ...(!HAVE_HOOKS.includes(label) && { 'core.hooksPath': '/dev/null' }),
    ...(isForeign && { 'safe.directory': '*' }),
  }
  return {
    GIT_CONFIG_COUNT: `${Object.keys(settings).length}`,
    ...Object.fromEntries(
      Object.entries(settings).flatMap(([key, value], index) => [
        [`GIT_CONFIG_KEY_${index}`, key],
        [`GIT_CONFIG_VALUE_${index}`, value],
      ]),
    ),
    // Where Git does not take that one for a repository, it would go on to others above it.
    ...(top !== undefined && { GIT_CEILING_DIRECTORIES: path.dirname(top) }),
  }
}

function start({ runtime, args, cwd, options, place = {} }: GitCommand, deadline: AbortSignal): SubprocessHandle {
  const { subprocess, bootstrap, traceLogFile } = runtime
  const { idleTimeoutMs, indexFile, signal, diffExcerpt, requireCompleteOutput } = options
  const env = {
    ...Object.fromEntries(siteGitEnvironment(bootstrap, options.interactive)),
    GIT_OPTIONAL_LOCKS: '0',
    ...SITE_GIT_MANNERS,
    ...settingsFor(gitCommandLabel(args), place),
    ...(indexFile !== undefined && { GIT_INDEX_FILE: indexFile }),
    ...(idleTimeoutMs !== undefined && { LC_ALL: 'C', GIT_PROGRESS_DELAY: '0', GIT_LFS_FORCE_PROGRESS: '1' }),
    ...(traceLogFile && { GIT_TRACE: traceLogFile }),
  }
  const outputBytes = requireCompleteOutput ? GIT_COMPLETE_OUTPUT_BYTES : GIT_OUTPUT_TAIL_BYTES
  return subprocess.spawn({
    argv: [bootstrap.gitExecutable, ...args],
    // Whoever starts a program stands still until that has entered its folder, which may lie on a drive that is gone.
    cwd: args.includes('-C') ? path.dirname(bootstrap.gitExecutable) : cwd,
    env,
    stdio: {
      stdin: options.stdin === undefined && !options.refTransaction ? 'ignore' : 'pipe',
      stdout: { maxBytes: diffExcerpt ? GIT_DIFF_EXCERPT_BYTES : outputBytes },
      stderr: { maxBytes: GIT_OUTPUT_TAIL_BYTES },
    },
    graceMs: GIT_TERMINATION_GRACE_MS,
    signal: signal ? AbortSignal.any([deadline, signal]) : deadline,
  })
}

function startClock(
  { collected }: SubprocessHandle,
  { idleTimeoutMs, advanced, timeoutMs = GIT_COMMAND_TIMEOUT_MS }: LocalSiteGitRunOptions,
  expired: () => void,
): () => void {
  if (idleTimeoutMs !== undefined) return watchProgress(collected.stderr, idleTimeoutMs, { advanced, expired })
  const timer = setTimeout(expired, timeoutMs).unref()
  return () => clearTimeout(timer)
}

interface GitEnd {
  exitCode: number | null
  isCommitSent: boolean
}

async function untilEnd(
  handle: SubprocessHandle,
  { stdin, refTransaction, idleTimeoutMs, signal }: LocalSiteGitRunOptions,
  deadline: AbortSignal,
): Promise<GitEnd> {
  let inputFailure: { cause: unknown } | undefined
  handle.stdin?.on('error', (cause) => {
    inputFailure ??= { cause }
  })
  if (stdin !== undefined) handle.stdin?.end(stdin)
  const assertActive = () => {
    if (inputFailure) throw inputFailure.cause
    deadline.throwIfAborted()
    signal?.throwIfAborted()
  }
  const transaction = refTransaction && driveTransaction(handle, refTransaction, assertActive)
  // A download that hangs may hang in its end, too.
  const { exitCode } = await unlessAborted(handle.done, idleTimeoutMs === undefined ? undefined : deadline, () =>
    abortError('no progress'),
  )
  // Of a command that has failed before it read all, Git itself says more.
  const unread = transaction || exitCode === 0 ? inputFailure : undefined
  const { isCommitSent = false, failure = unread } = (await transaction) ?? {}
  if (!failure) return { exitCode, isCommitSent }
  throw transaction && !isCommitSent ? new LocalSiteGitTransactionAbortedError(failure.cause) : failure.cause
}

const EXIT_TIMEOUT_MS = 10_000
const TERMINATED_EXIT_TIMEOUT_MS = 5_000
const LATER_EXIT_TIMEOUT_MS = 3_000

async function confirmExit(handle: SubprocessHandle, root: string): Promise<void> {
  if (await processTreeExited(handle, EXIT_TIMEOUT_MS)) return
  terminate(handle)
  if (await processTreeExited(handle, TERMINATED_EXIT_TIMEOUT_MS)) return
  throw new LocalSiteGitProcessActiveError(root, () => processTreeExited(handle, LATER_EXIT_TIMEOUT_MS))
}

/** Where a command works. */
function folderOf(label: string, args: readonly string[], cwd: string): string {
  if (label === 'clone') return args.at(-1)!
  const option = args.indexOf('-C')
  return option < 0 ? cwd : args[option + 1]!
}

function answerOf(
  { collected }: SubprocessHandle,
  { exitCode, isCommitSent }: GitEnd,
  { label, refTransaction, diffExcerpt, requireCompleteOutput, mayDiffer }: LocalSiteGitRunOptions & { label: string },
): string {
  const { text = '', lossy = false } = collected.stdout?.readFrom(0) ?? {}
  const stderr = collected.stderr?.readFrom(0).text ?? ''
  noteLeftLocks(stderr)
  if (exitCode !== 0 && !(mayDiffer && exitCode === 1)) {
    const code = exitCode === null ? '' : ` with code ${exitCode}`
    const message = `local site git ${label} failed${code}${excerpt(stderr)}`
    throw siteGitFailure(stderr, message, exitCode === null)
  }
  if (refTransaction && !(isCommitSent && hasAnswered(text, 'commit'))) {
    throw new LocalSiteGitWorkflowError('Git 提交事务尚未确认完成，请保留恢复记录并重新检查。')
  }
  if (!lossy) return text
  if (diffExcerpt) {
    const firstLineEnd = text.indexOf('\n')
    return `[前部改动内容已省略；以下仅为提交说明所用节选，实际保存仍包含完整改动。]\n${firstLineEnd < 0 ? '' : text.slice(firstLineEnd + 1)}`
  }
  if (requireCompleteOutput) throw new LocalSiteGitOutputLimitError(label)
  return text
}

function timeoutFailure({ collected }: SubprocessHandle, label: string, options: LocalSiteGitRunOptions): Error {
  const { idleTimeoutMs, timeoutMs = GIT_COMMAND_TIMEOUT_MS } = options
  if (idleTimeoutMs !== undefined) {
    const seconds = Math.ceil(idleTimeoutMs / 1000)
    if (UPLOADS.includes(label)) {
      return new SiteUploadTimeoutError(
        `上传连续 ${seconds} 秒没有进度，已停止本次保存；本机内容已保留。请检查网络连接后重新保存。`,
      )
    }
    return new LocalSiteGitTimeoutError(
      `下载连续 ${seconds} 秒没有进度，已停止本次拉取。请检查网络或授权窗口后重新拉取。`,
    )
  }
  const seconds = Math.max(1, Math.ceil(timeoutMs / 1000))
  const stderr = collected.stderr?.readFrom(0).text ?? ''
  return new LocalSiteGitTimeoutError(`local site git ${label} timed out after ${seconds}s${excerpt(stderr)}`)
}

const UPLOADS = ['push', 'lfs']

/** The end of what Git has said of a failure. */
function excerpt(stderr: string): string {
  const text = stderr.trim()
  return text && `: ${text.slice(-500)}`
}
