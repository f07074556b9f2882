import { rootKeyOf } from './paths.ts'

/** What may be under way at a project. Who does several things at once holds it for each of them. */
export type SiteWork =
  | 'removal'
  /** A merge and a first upload are saves, too. */
  | 'save'
  /** Of the visual editor. */
  | 'update'
  /** An install, a sync or a restart. */
  | 'packages'
  | 'pull'
  /** One that the editor's panel has asked for. It contains a pull. */
  | 'panel-pull'
  /** The site's dev server belongs to an update, a sync or a restart. */
  | 'claim'
  | 'start'
  | 'stop'
  /** Into the project's folder. */
  | 'clone'

const PROJECT_WORK = ['save', 'removal', 'update', 'packages', 'pull', 'panel-pull'] as const

/**
 * What keeps whom away: the whole table, as nobody else decides that. What is found first counts, and whoever asks says it
 * in words of their own. A work that is not named doesn't matter; the process manager still refuses for its servers.
 */
const OBSTACLES = {
  open: [...PROJECT_WORK, 'stop'],
  start: ['claim', ...PROJECT_WORK],
  stop: ['claim'],
  restart: [...PROJECT_WORK, 'start', 'stop'],
  remove: ['claim', ...PROJECT_WORK, 'clone'],
  install: PROJECT_WORK,
  sync: [...PROJECT_WORK, 'start', 'stop'],
  'update the editor': ['save', 'removal', 'packages', 'start', 'stop', 'any pull'],
  pull: ['save', 'update', 'packages', 'removal', 'start', 'stop'],
  /** Also for a merge and a first upload. */
  save: PROJECT_WORK,
  /** For an agent that fetches, pulls or pushes. */
  'use git': PROJECT_WORK,
  /** For whoever wants to know what the repository allows. */
  judge: ['removal', 'update', 'packages', 'pull', 'panel-pull'],
  publish: ['save'],
  clone: ['removal'],
} satisfies Record<string, readonly (SiteWork | 'any pull')[]>

type SiteStep = keyof typeof OBSTACLES

interface Hold {
  work: SiteWork
  key: string
  job?: Promise<unknown>
}

/**
 * Who is at work on which project. A place is the root of a project or the id of its site, as a server is known by that
 * before the list of sites is read. Between a question and the hold that follows it nothing may be awaited.
 */
export class ProjectHolds {
  readonly #isSaving: (root: string) => boolean
  readonly #holds = new Set<Hold>()
  #moment = 0
  /** When a work last began or ended at a place. */
  readonly #changes = new Map<string, number>()

  /** `isSaving` says whether a conversation is about to save the project. */
  constructor(isSaving: (root: string) => boolean = () => false) {
    this.#isSaving = isSaving
  }

  /** What is in the way of the step at any of the places. */
  obstacle(step: SiteStep, ...places: string[]): SiteWork | undefined {
    for (const work of OBSTACLES[step]) {
      if (work === 'any pull') {
        const pull = this.#holds.values().find((hold) => hold.work === 'pull' || hold.work === 'panel-pull')
        if (pull) return pull.work
      } else if (places.some((place) => this.has(work, place))) return work
    }
    return undefined
  }

  has(work: SiteWork, place: string): boolean {
    return this.#find(work, place) !== undefined || (work === 'save' && this.#isSaving(place))
  }

  /** Holds the place until the job has ended. */
  async during<Result>(work: SiteWork, place: string, job: () => Promise<Result>): Promise<Result> {
    const { hold, release } = this.#begin(work, place)
    const result = (async () => {
      try {
        return await job()
      } finally {
        release()
      }
    })()
    hold.job = result
    return await result
  }

  /** The same, and whoever wants the same meanwhile gets the same answer. */
  async share<Result>(work: SiteWork, place: string, job: () => Promise<Result>): Promise<Result> {
    const running = this.underWay(work, place) as Promise<Result> | undefined
    return await (running ?? this.during(work, place, job))
  }

  /** Holds the place until the answer is called. */
  take(work: SiteWork, place: string): () => void {
    return this.#begin(work, place).release
  }

  /** For whoever has to wait for the work. */
  underWay(work: SiteWork, place: string): Promise<unknown> | undefined {
    return this.#find(work, place)?.job
  }

  /** For whoever asks later what has changed since. */
  get moment(): number {
    return this.#moment
  }

  /** Whether one of the works has begun or ended at the place after that moment. The end of a start is no news. */
  hasChangedSince(moment: number, place: string, works: SiteWork[]): boolean {
    return works.some((work) => (this.#changes.get(keyOf(work, place)) ?? 0) > moment)
  }

  /** The newest one: several clones may wait for one folder. */
  #find(work: SiteWork, place: string): Hold | undefined {
    const key = rootKeyOf(place)
    return [...this.#holds].findLast((hold) => hold.work === work && hold.key === key)
  }

  #begin(work: SiteWork, place: string): { hold: Hold; release: () => void } {
    const hold: Hold = { work, key: rootKeyOf(place) }
    this.#holds.add(hold)
    this.#note(work, place)
    const release = () => {
      if (this.#holds.delete(hold) && work !== 'start') this.#note(work, place)
    }
    return { hold, release }
  }

  #note(work: SiteWork, place: string): void {
    this.#moment += 1
    this.#changes.set(keyOf(work, place), this.#moment)
  }
}

function keyOf(work: SiteWork, place: string): string {
  return `${work} ${rootKeyOf(place)}`
}
