export interface Challenge {
  requestId: string
  frameId: string
  resourceType: string
  authChallenge: { origin: string }
}

interface Credentials {
  username: string
  password: string
}

/**
 * What a site asks for by HTTP before it shows a page. Nobody waits for the user: the page that the site has for
 * strangers comes at once, and is loaded anew when they have signed in. From then on the browser knows them.
 */
export class SignIn {
  /** Who wants to know the user before showing more than the page that is there now. */
  origin: string | undefined
  #asking: string | undefined
  #given: { origin: string; credentials: Credentials } | undefined

  /** Answers what the browser tells the site. */
  answer({ origin }: Challenge['authChallenge'], isPage: boolean) {
    const given = this.#given
    if (given?.origin === origin) {
      this.#given = undefined
      return { response: 'ProvideCredentials', ...given.credentials }
    }
    if (isPage) this.#asking = origin
    return { response: 'CancelAuth' }
  }

  /** Another page is shown. */
  arrived() {
    this.origin = this.#asking
    this.#asking = undefined
  }

  /** For one attempt: wrong ones would be refused for ever. */
  give(credentials: Credentials | undefined) {
    if (this.origin && credentials) this.#given = { origin: this.origin, credentials }
    this.origin = undefined
  }
}
