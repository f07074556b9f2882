/*
 * Holds the fixed wording of cards and notices in two tables, each looked up first by the
 * runtime's locale. One has a title and body for each way a turn or job can end; the other has the
 * labels, headings and standard sentences of cards that wait for the user.
 */
import type { DesktopLocale } from '../common/native-texts.ts'

/** What has ended, and how. */
export type NotificationEntry = 'turn-completed' | 'turn-failed' | 'job-completed' | 'job-failed'

/**
 * The nested records make the compiler demand each entry in each locale, so a new kind of ending
 * needs its words in both languages.
 */
export const NOTIFICATION_COPY: Record<DesktopLocale, Record<NotificationEntry, { title: string; body: string }>> = {
  en: {
    'turn-completed': { title: 'Task Completed', body: 'The task is complete.' },
    'turn-failed': { title: 'Task Failed', body: 'An error occurred while running the task.' },
    'job-completed': { title: 'Background Task Completed', body: 'The background task is complete.' },
    'job-failed': {
      title: 'Background Task Failed',
      body: 'An error occurred while running the background task.',
    },
  },
  zh: {
    'turn-completed': { title: '任务已完成', body: '任务已执行完成。' },
    'turn-failed': { title: '任务执行失败', body: '任务执行过程中发生错误。' },
    'job-completed': { title: '后台任务已完成', body: '后台任务已执行完成。' },
    'job-failed': { title: '后台任务执行失败', body: '后台任务执行过程中发生错误。' },
  },
}

/**
 * Its type is the pattern for the other languages: a key added here is a type error until `zh` has
 * it too. The values are typed as plain strings, so translations fit.
 */
const en = {
  replyPlaceholder: 'Type a reply…',
  replySubmit: 'Send',
  open: 'Open Velquarin',
  allow: 'Allow once',
  reject: 'Reject',
  approvalTitle: 'Permission Required',
  approvalFallback: 'An operation needs your decision.',
  questionTitle: 'Your Answer Is Needed',
  questionBody: 'The task is waiting for your answer in Velquarin.',
  blockedTitle: 'Your Attention Is Needed',
  blockedBody: 'The task is paused and needs your attention in Velquarin.',
}

export const ATTENTION_COPY: Record<DesktopLocale, typeof en> = {
  en,
  zh: {
    replyPlaceholder: '输入回复…',
    replySubmit: '发送',
    open: '打开Velquarin',
    allow: '允许一次',
    reject: '拒绝',
    approvalTitle: '需要你的授权',
    approvalFallback: '有一个操作需要你确认。',
    questionTitle: '需要你的回答',
    questionBody: '任务正在等待你在Velquarin中回答。',
    blockedTitle: '需要你处理',
    blockedBody: '任务已暂停，需要你回到Velquarin处理。',
  },
}
