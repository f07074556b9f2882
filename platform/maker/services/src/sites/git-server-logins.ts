import { randomBytes } from 'node:crypto'
import type { Accounts } from '../accounts/accounts.ts'
import type { GitLogin } from './git-server.ts'

/** With what each account comes to its repositories. It counts as long as the sign-in that it was made for. */
export class GitLogins {
  readonly #accounts: Accounts
  /** Password to the token of the sign-in. Never written down: Git asks again after a restart. */
  readonly #tokens = new Map<string, string>()

  constructor(accounts: Accounts) {
    this.#accounts = accounts
  }

  of(token: string): GitLogin {
    for (const [password, owner] of this.#tokens)
      if (!this.#accounts.sessions.find(owner)) this.#tokens.delete(password)
    const known = [...this.#tokens].find(([, owner]) => owner === token)?.[0]
    const password = known ?? `vlq-git-${randomBytes(32).toString('base64url')}`
    this.#tokens.set(password, token)
    return { username: this.#usernameOf(token)!, password }
  }

  isValid({ username, password }: GitLogin): boolean {
    const token = this.#tokens.get(password)
    return token !== undefined && username === this.#usernameOf(token)
  }

  #usernameOf(token: string): string | undefined {
    const session = this.#accounts.sessions.find(token)
    return session && this.#accounts.get(session.accountId)?.username
  }
}
