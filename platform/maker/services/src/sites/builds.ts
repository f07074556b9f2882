import { randomUUID } from 'node:crypto'

export type BuildTarget = 'CN' | 'US'

const STATUSES = ['QUEUED', 'BUILDING', 'SUCCESS', 'FAILURE', 'ABORTED'] as const
export type BuildStatus = (typeof STATUSES)[number]

export interface Build {
  id: string
  number: number
  target: BuildTarget
  commit: string
  startedAt: number
  /** What somebody has made of it; without it, time does. */
  decided?: BuildStatus
}

/** Long enough for somebody who looks every few seconds to see each state. */
const QUEUED_MS = 8000
const BUILDING_MS = 12_000

export function newBuild(earlier: Build[], target: BuildTarget, commit: string): Build {
  return { id: randomUUID(), number: earlier.length + 1, target, commit, startedAt: Date.now() }
}

export function statusOf({ decided, startedAt }: Build, now = Date.now()): BuildStatus {
  if (decided) return decided
  const age = now - startedAt
  if (age < QUEUED_MS) return 'QUEUED'
  return age < QUEUED_MS + BUILDING_MS ? 'BUILDING' : 'SUCCESS'
}

export function isBuildStatus(value: string): value is BuildStatus {
  return (STATUSES as readonly string[]).includes(value)
}

/** What is told to whoever has started it. */
export function receiptOf(build: Build) {
  return {
    buildRecordId: build.id,
    buildNumber: build.number,
    buildStatus: statusOf(build),
    buildTime: new Date(build.startedAt).toISOString(),
  }
}
