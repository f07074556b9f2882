import { AsyncLocalStorage } from 'node:async_hooks'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { abortError, unlessAborted } from '../../common/unless-aborted.ts'
import { ForeignRepositoryError, UntrustedRepositoryError } from '../errors.ts'
import type { LocalSiteGitRuntime } from '../site.ts'
import type { GitSetting } from './harmless-settings.ts'
import { pathsIn } from './listed-paths.ts'
import { judgeRepository, readHooks } from './repository-settings.ts'

/** What has been answered in the course of something that the user has asked for. */
const answers = new AsyncLocalStorage<Map<string, Promise<boolean>> | undefined>()

/** The user waits for this work, and may be asked on its way; each question comes once. */
export function whileUserWaits<Result>(work: () => Result): Result {
  return answers.run(new Map(), work)
}

/** What the page wishes. It looks at many things by itself, and nobody expects a question then. */
export function forPage<Result>({ action }: { action: string }, work: () => Result): Result {
  return /^list$|status$|progress$/.test(action) ? work() : whileUserWaits(work)
}

/** For what goes on when the user no longer waits. */
export function unasked<Result>(work: () => Result): Result {
  return answers.run(undefined, work)
}

/** What Git would run in a folder beside itself. */
export interface Reach {
  hooks: boolean
  submodules: boolean
}

export interface TrustWish {
  runtime: Pick<LocalSiteGitRuntime, 'consent'>
  folder: string
  reach: Reach
  /** Git has said that the folder is another system user's. */
  isForeign?: boolean
  /** The application has just made the repository, with nothing but what its user wants in every new one. */
  isNew?: boolean
  indexFile?: string
  signal?: AbortSignal
  /** Git without this judgement. */
  run: (args: string[], place?: TrustedPlace, indexFile?: string) => Promise<string>
}

/** As what Git has to take a folder. */
export interface TrustedPlace {
  /** Above it lies no repository that was judged. */
  top?: string
  /** The user trusts it although it is another system user's. */
  isForeign?: boolean
}

/** Where it belongs to another system user, as Git itself would be told to go on. */
export const FOREIGN = 'safe.directory = *'

/** Fails unless all that others could have set there is harmless, or the user's own wish. */
export async function assertTrusted(wish: TrustWish, seen = new Set<string>()): Promise<TrustedPlace> {
  const { runtime, folder, reach, isForeign, indexFile, run } = wish
  const read = (file: string) => run(['config', '--file', file, '--null', '--list', '--no-includes'])
  const repository = await judgeRepository(folder, read)
  if (!repository || seen.has(repository.top)) return {}
  const { top } = repository
  seen.add(top)
  // For all other commands, the runner turns hooks off.
  const risks = repository.risks.filter(({ key }) => reach.hooks || key !== 'core.hookspath')
  const settings = [...risks, ...(reach.hooks ? await readHooks(repository) : [])].map(textOf)
  await assertAgreed(wish, top, isForeign ? [...settings, FOREIGN] : settings)
  const place = { top, isForeign: await runtime.consent?.has(top, [FOREIGN]) }
  // Git can't be told to stop below a folder with such a name.
  if (top.includes(path.delimiter)) await assertTrusted({ ...wish, folder: path.dirname(top) }, seen)
  if (reach.submodules) {
    const listed = await run(['-C', top, 'ls-files', '--stage', '--abbrev=4', '-z'], place, indexFile)
    for (const entry of pathsIn(listed)) {
      const [, submodule] = /^160000 .*?\t(.+)$/s.exec(entry) ?? []
      if (submodule) await assertTrusted({ ...wish, folder: path.join(top, submodule), indexFile: undefined }, seen)
    }
  }
  return place
}

async function assertAgreed(
  { runtime, isNew, signal, run }: TrustWish,
  top: string,
  settings: string[],
): Promise<void> {
  const { consent } = runtime
  if (!settings.length || (await consent?.has(top, settings))) return
  if (isNew) return await consent?.give(top, settings)
  const asked = answers.getStore()
  if (!consent || !asked) throw new UntrustedRepositoryError(WAITS)
  const question = JSON.stringify([top, settings])
  const ask = async () => {
    const owner = await run(['-C', top, 'rev-parse', '--git-dir']).catch((failure) => failure)
    const isForeign = owner instanceof ForeignRepositoryError && !settings.includes(FOREIGN)
    return await consent.ask(top, isForeign ? [...settings, FOREIGN] : settings)
  }
  const answer = asked.get(question) ?? ask()
  asked.set(question, answer)
  if (await unlessAborted(answer, signal, () => abortError('nobody waits for the answer'))) return
  throw new UntrustedRepositoryError(REFUSED)
}

const WAITS =
  'This project has come with Git settings that can run programs, and waits for your decision. Save or update it, and you will be asked.' satisfies Sentence

const REFUSED =
  'You have not allowed the Git settings that this project has come with, so nothing was done.' satisfies Sentence

function textOf({ key, value }: GitSetting): string {
  return `${key} = ${value}`
}
