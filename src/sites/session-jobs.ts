import type { Jobs } from '@kestrove-ai/kvr-jobs'

/** Whether anything that the session's agent has started still runs in the background. */
export function hasActiveJobs(jobs: Pick<Jobs, 'list'>, sessionId: string): boolean {
  return jobs.list(sessionId).some(({ status }) => status === 'running' || status === 'stopping')
}
