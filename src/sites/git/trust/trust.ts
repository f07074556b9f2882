import { AsyncLocalStorage } from 'node:async_hooks'
import path from 'node:path'
import type { Sentence } from '@kestrove-ai/kvr-api-remotes'
import { abortError, unlessAborted } from '../../../common/unless-aborted.ts'
import { ForeignRepositoryError, UntrustedRepositoryError } from '../../errors.ts'
import type { LocalSiteGitRuntime, RepositoryConsent } from '../../site.ts'
import { pathsIn } from '../listed-paths.ts'
import type { GitSetting } from './harmless-settings.ts'
import { asGitName, judgeRepository, readHooks } from './repository-settings.ts'

type Ask = RepositoryConsent['ask']

interface Answers {
  /** In place of the application's own box. */
  ask?: Ask
  given: Map<string, Promise<boolean>>
}

/** What has been answered in the course of something that the user has asked for. */
const answers = new AsyncLocalStorage<Answers | undefined>()

/** The user waits for this work, and may be asked on its way; each question comes once. */
export function whileUserWaits<Result>(work: () => Result, ask?: Ask): Result {
  return answers.run({ ask, given: new Map() }, work)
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

/** What Git has to be told about a folder that was judged. */
export interface TrustedPlace {
  /** Above it lies no repository that was judged. */
  top?: string
  /** The user trusts it although it is another system user's. */
  isForeign?: boolean
}

/** Stands among a folder's settings where another system user owns it. Git has to be told the same. */
export const FOREIGN = 'safe.directory = *'

/** Fails unless all that others could have set there is harmless, or the user's own wish. */
export async function assertTrusted(wish: TrustWish, seen = new Set<string>()): Promise<TrustedPlace> {
  const { runtime, folder, reach, isForeign, indexFile, run } = wish
  const read = (file: string) => run(['config', '--file', file, '--null', '--list', '--no-includes'])
  const repository = await judgeRepository(folder, read)
  if (!repository || seen.has(repository.top)) return {}
  const { top } = repository
  seen.add(top)
  const withHooks = async () => [...repository.risks, ...(await readHooks(repository))]
  // For all other commands, the runner turns hooks off.
  const obeyed = reach.hooks ? await withHooks() : repository.risks.filter(({ key }) => key !== 'core.hookspath')
  // Whoever trusts a folder of another system user trusts what lies in it, too.
  const foreign = isForeign && seen.size === 1 ? [FOREIGN] : []
  const settings = [...obeyed.map(textOf), ...foreign]
  if (settings.length && !(await runtime.consent?.has(top, settings))) {
    // All in one question, so that no second one comes with the first push.
    await assertAgreed(wish, top, [...(await withHooks()).map(textOf), ...foreign])
  }
  const place = { top, isForeign: isForeign || (await runtime.consent?.has(top, [FOREIGN])) }
  // Git can't be told to stop below a folder with such a name.
  if (top.includes(path.delimiter)) await assertTrusted({ ...wish, folder: path.dirname(top) }, seen)
  if (reach.submodules) {
    const listed = await run(['-C', top, 'ls-files', '--stage', '--abbrev=4', '-z'], place, indexFile)
    const inside = { ...wish, isForeign: place.isForeign, indexFile: undefined }
    for (const entry of pathsIn(listed)) {
      const [, submodule] = /^160000 .*?\t(.+)$/s.exec(entry) ?? []
      if (submodule) await assertTrusted({ ...inside, folder: path.join(top, asGitName(submodule)) }, seen)
    }
  }
  return place
}

async function assertAgreed(
  { runtime: { consent }, isNew, signal, run }: TrustWish,
  top: string,
  settings: string[],
): Promise<void> {
  if (isNew) return await consent?.give(top, settings)
  const asked = answers.getStore()
  if (!consent || !asked) throw new UntrustedRepositoryError(WAITS)
  const question = JSON.stringify([top, settings])
  const ask = async () => {
    // Git reads what is included, and another computer would hear of it.
    const leadsAway = settings.some((setting) => /^include.* = [\\/]{2}/.test(setting))
    const owner = !leadsAway && (await run(['-C', top, 'rev-parse', '--git-dir']).catch((failure) => failure))
    const isForeign = owner instanceof ForeignRepositoryError && !settings.includes(FOREIGN)
    const all = isForeign ? [...settings, FOREIGN] : settings
    if (!asked.ask) return await consent.ask(top, all)
    const isGiven = await asked.ask(top, all)
    if (isGiven) await consent.give(top, all)
    return isGiven
  }
  const answer = asked.given.get(question) ?? ask()
  asked.given.set(question, answer)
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
