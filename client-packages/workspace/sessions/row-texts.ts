/*
 * Puts the state, title and times of a conversation into translated words for its row. The status
 * list is built by rank and never comes back empty, so a caller can take its first entry without a
 * check. Relative times come from one shared helper, and the longer form for hovering is built on
 * top of the short one.
 */
import type { Translate } from '@kestrove-ai/kvr-client'
import { relativeTime } from '@kestrove-ai/kvr-client-ui-primitives'
import type { PendingInteraction, SessionNode, SessionSearchResult } from '../model/session-model.ts'
import type { Texts } from '../texts/en.ts'

export interface RowStatus {
  state: 'ongoing' | 'warning' | 'failed' | 'done' | 'idle'
  label: string
  /** Stands on the row in place of the time. */
  trailingLabel?: string
}

const PENDING: Record<PendingInteraction, [label: string, trailingLabel: string]> = {
  approval: ['status.waitingApproval', 'status.compact.approval'],
  'plan-review': ['status.planReview', 'status.compact.planReview'],
  question: ['status.waitingAnswer', 'status.compact.answer'],
}

/** What goes on in a conversation, the most pressing first. */
export function sessionStatuses(
  node: Pick<
    SessionNode | SessionSearchResult,
    'running' | 'runningSubagentCount' | 'completed' | 'failed' | 'pendingInteraction'
  >,
  t: Translate<Texts>,
): [RowStatus, ...RowStatus[]] {
  const { runningSubagentCount: n, pendingInteraction, running, completed, failed } = node
  // A count of zero or none adds no entry. One subagent takes the "one" text, two or more take
  // "other".
  const subagents: RowStatus[] = n
    ? [{ state: 'ongoing', label: t(`status.subagentsRunning.${n === 1 ? 'one' : 'other'}`, { n }) }]
    : []
  if (pendingInteraction) {
    const [label, trailingLabel] = PENDING[pendingInteraction]
    return [{ state: 'warning', label: t(label), trailingLabel: t(trailingLabel) }, ...subagents]
  }
  if (running) return [{ state: 'ongoing', label: t('status.running') }, ...subagents]
  // Subagents still at work hide a failed or completed state: with failed set and n = 2, the only
  // entry is the ongoing one.
  const [first] = subagents
  if (first) return [first]
  if (failed) return [{ state: 'failed', label: t('failed') }]
  return [completed ? { state: 'done', label: t('status.completed') } : { state: 'idle', label: t('status.idle') }]
}

export function displayTitle({ blank, title }: Pick<SessionNode, 'blank' | 'title'>, t: Translate<Texts>): string {
  // A blank conversation reads as new even if it has a title; an empty title falls through to the
  // untitled text.
  return blank ? t('session.new') : title || t('session.untitled')
}

export function timeLabel(updatedAt: number, now: number, t: Translate<Texts>): string {
  const { unit, n } = relativeTime(updatedAt, now)
  return unit === 'now' ? t('time.now') : t(`time.${unit}`, { n })
}

export function hoverTimeLabel(updatedAt: number, now: number, t: Translate<Texts>): string {
  const label = timeLabel(updatedAt, now, t)
  // The "now" text stands alone, since wrapping it in "ago" would make no sense.
  return relativeTime(updatedAt, now).unit === 'now' ? label : t('time.ago', { t: label })
}

export function createdLabel(createdAt: number, t: Translate<Texts>): string {
  const time = new Date(createdAt)
  // getMonth counts from 0, hence the 1 added. All parts are in the local time zone of the
  // browser.
  const date = t('date.ymd', { y: time.getFullYear(), m: time.getMonth() + 1, d: time.getDate() })
  // Pads both parts to two digits, so 9 and 5 give "09:05".
  const clock = [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':')
  return t('hover.created', { time: `${date} ${clock}` })
}
