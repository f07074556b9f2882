import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import type { RequestIdentity } from '../identity.ts'
import { askMaker, MakerServiceError } from '../maker-service.ts'

/** What Git asks its credential helpers for, in the words of its protocol. */
export interface GitCredentialQuestion {
  protocol: string
  host: string
  username?: string
}

export type GitCredential = z.infer<typeof GitCredential>
const GitCredential = z.object({ username: z.string(), password: z.string() })

/** The part of the service `velquarinProvider` that a credential helper asks. */
export interface GitCredentialSource {
  /** Nothing when the user has no repositories there. */
  gitCredential(question: GitCredentialQuestion): Promise<GitCredential | undefined>
}

export function gitCredentials(ctx: Context): GitCredentialSource {
  const identity = () => ctx.get('velquarinProvider')?.auth.requestIdentity()
  return { gitCredential: (question) => siteGitCredential(question, identity()) }
}

/** With what an account comes to its repositories: nothing for a host that has none of them, or for another user there. */
export async function siteGitCredential(
  { protocol, host, username }: GitCredentialQuestion,
  identity: RequestIdentity | undefined,
): Promise<GitCredential | undefined> {
  if (protocol !== 'https' || !host || !identity) return undefined
  try {
    const found = await askMaker('git-login', GitCredential, { body: { host }, identity })
    return username && username !== found.username ? undefined : found
  } catch (cause) {
    if (cause instanceof MakerServiceError && cause.status === 404) return undefined
    throw cause
  }
}
