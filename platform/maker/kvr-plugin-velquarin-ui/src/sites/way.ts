import type { SiteRepairContext } from 'kvr-plugin-velquarin-provider/contracts'
import type { ComponentType } from 'react'
import type { PublishTarget } from './publications.ts'
import type { SiteSave } from './save-state.ts'
import type { MergePlan } from './site-saves.ts'
import type { LocalSite } from './sites-api.ts'
import type { Translate } from './texts.ts'

export type Site = Pick<LocalSite, 'name' | 'root' | 'git'>

/** What the user has asked for, named like the text on its button. "publish" saves nothing before it has asked. */
export type Aim = 'publish' | 'saveAndPublish' | 'publishCloud' | 'changePlaces' | 'save'

/** How far a site is on its way to its visitors, or into the cloud. */
export interface Way {
  site: Site
  aim: Aim
  step: 'checking' | 'invited' | 'signingIn' | 'saving' | 'building' | 'online' | 'saved' | 'failed'
  /** How it is shown beside the line that tells of every site. */
  shown?: 'dialog' | 'notice'
  /** Without an answer it does not go on. */
  question?: Question
  /** What is under way while it saves. */
  save?: SiteSave
  /** Why the user still has to wait, in the host's words. */
  words?: string
  failure?: Failure
}

/** Why a way has ended, and what can be done about it. */
export interface Failure {
  words?: string
  /** What is offered as the next try. */
  next: Aim
  /** Builds of which it is not clear how they have ended. Another look is offered before the next try. */
  unclear?: PublishTarget[]
  /** What an agent can look into. */
  trouble?: SiteRepairContext['operation']
  /** The save that has led to it. */
  save?: SiteSave
  /** What an agent would do about that. */
  plan?: MergePlan
}

/** A form with what is known already. */
export interface Question {
  Form: ComponentType<any>
  known: object
  answer(answer: unknown): void
}

/** What every form gets beside that. */
export interface Asked<Answer> {
  t: Translate
  answer: (answer: Answer) => void
}

export function isOver({ step }: Way): boolean {
  return step === 'online' || step === 'saved' || step === 'failed'
}

/** It goes on once the user has done something. */
export function isWaiting({ question, step }: Pick<Way, 'question' | 'step'>): boolean {
  return question !== undefined || step === 'invited'
}

/** Fails a way, with what can be done about it. */
export class WayFailure extends Error {
  readonly failure: Partial<Failure>

  constructor(failure: Partial<Failure>) {
    super(failure.words)
    this.failure = failure
  }
}

type News = Omit<Way, 'site' | 'aim' | 'shown'>

/** A way while it is walked. Once its user has left it, nothing of it goes on. */
export class Walk {
  isLeft = false
  /** It follows one that has failed, and leads where that was to end. */
  isNextTry = false
  readonly #tell: (news: News) => void

  constructor(tell: (news: News) => void) {
    this.#tell = tell
  }

  at(step: Way['step'], more?: Omit<News, 'step'>): void {
    if (!this.isLeft) this.#tell({ step, ...more })
  }

  /** Never settles if the user leaves. */
  ask<Known extends object, Answer>(Form: ComponentType<Known & Asked<Answer>>, known: Known): Promise<Answer> {
    return new Promise((resolve) => {
      const answer = (given: unknown) => {
        this.at('checking')
        resolve(given as Answer)
      }
      this.at('checking', { question: { Form, known, answer } })
    })
  }

  /** Does nothing more once the user has left, also if that is only known afterwards. */
  async goOn<T>(work: () => Promise<T>): Promise<T> {
    this.#assertWanted()
    const result = await work()
    this.#assertWanted()
    return result
  }

  #assertWanted(): void {
    if (this.isLeft) throw new Error('the user has left')
  }
}
