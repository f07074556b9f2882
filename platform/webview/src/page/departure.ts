import { fromBrowser } from './private-address.ts'

/** Nothing lies there: a page that begins to go there is only asked whether it may go. */
const NOWHERE = 'nowhere://page/'

/** A page that goes on to another document each time stays open. */
const MOST_ATTEMPTS = 5

/** Whether a page may go, to another document or for good. */
export class Departure {
  /** The main frame leaves its document for another one, so the page isn't closing. */
  isUnderWay = false
  /** What the page's user says to that while they are asked, until the request for the other one has taken it. */
  permission: Promise<boolean> | undefined
  #answerClosing = (_agrees: boolean) => {}

  /** Asks the page whether it may close, and its user where it wants that. */
  async ask(load: (url: string) => Promise<void>): Promise<boolean> {
    let answer: boolean | undefined
    this.#answerClosing = (agrees) => {
      answer = agrees
    }
    // Another load may overtake this one, such as that of a link to a file, which leaves the page where it is.
    for (let attempt = 1; answer === undefined && attempt <= MOST_ATTEMPTS; attempt += 1) await load(NOWHERE)
    return answer ?? false
  }

  /** Whether another document may be fetched in the place of this one, also when the user has to be asked. */
  async allows(next: string): Promise<boolean> {
    const { permission = true } = this
    this.permission = undefined
    const agrees = await permission
    if (!agrees) this.isUnderWay = false
    if (fromBrowser(next) !== NOWHERE) return agrees
    this.#answerClosing(agrees)
    return false
  }
}
