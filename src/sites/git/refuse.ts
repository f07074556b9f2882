import { LocalSiteGitWorkflowError } from '../errors.ts'

/** Ends a step that the state of the repository does not allow. The user reads the message as it stands. */
export function refuse(message: string): never {
  throw new LocalSiteGitWorkflowError(message)
}
