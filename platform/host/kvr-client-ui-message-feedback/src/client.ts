import type {} from '@kestrove-ai/kvr-client'

/** What the user thinks of answers and conversations. */
export interface FeedbackUi {
  /** Asks what the user thinks of the whole conversation. */
  openSession(sessionId: string): void
}

declare module '@kestrove-ai/kvr-client' {
  interface PageServices {
    feedbackUi: FeedbackUi
  }
}

/** The product brings ratings of its own, which offer all of the above. */
export function apply(): void {}
