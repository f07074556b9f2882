/*
 * Keeps one registry of background jobs, offers it to others as `jobs`, and ties the jobs' lives
 * to this context and to their sessions. The tools over it are registered through a scope that
 * needs `tools`.
 */
import type {} from '@kestrove-ai/kvr-agent'
import type {} from '@kestrove-ai/kvr-session'
import type {} from '@kestrove-ai/kvr-tools'
import type { Context } from '@kestrove-ai/ravlin'
import { reportToAgents } from './job-reports.ts'
import { jobTools } from './job-tools.ts'
import { isActive, JobRegistry } from './jobs.ts'

export type { JobEvent, Jobs } from './jobs.ts'
export type { Job, JobOffset, JobOutput, JobStatus, NewJob } from './running-job.ts'

export const name = 'jobs'

export function apply(ctx: Context): void {
  const jobs = new JobRegistry(ctx)
  ctx.effect(() => () => jobs.removeAll(), 'jobs')
  ctx.effect(() => reportToAgents(ctx, jobs), 'jobs: reports')
  ctx.on('api-session/removed', (id) => jobs.removeAllOf(id))
  // A job that is still stopping counts too; with none active the answer is undefined, not false.
  ctx.on('session/in-use', ({ id }) => jobs.list(id).some(({ status }) => isActive(status)) || undefined)
  ctx.provide('jobs', jobs)
  ctx.inject(['tools'], (scope) => {
    for (const tool of jobTools(jobs))
      scope.effect(() => scope.tools.register(tool, { first: true }), `tool ${tool.name}`)
  })
}
