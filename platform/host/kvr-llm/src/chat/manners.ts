/** What a model has turned out to want or to refuse while it was used. */
export interface Manners {
  /** It has answered since the start. */
  answers?: boolean
  /** It reads no images. */
  blind?: boolean
  /** How long a conversation can be, as `sizeOf` counts it. */
  room?: number
  /** The newer name of `max_tokens`; many endpoints know only the older one. */
  newLimit?: boolean
  /** Each answer must have a field for thoughts, though nobody knows them any more. */
  wantsThoughts?: boolean
  /** Calls must be signed, also those that another model has made. */
  wantsSignatures?: boolean
  /** It refuses ids of calls that are not plain letters and digits. */
  plainIds?: boolean
  /** It refuses its own fields when they come back. */
  noEcho?: boolean
  /** It knows only the user and itself, so the user says what a system would. */
  noSystem?: boolean
}

type Lesson = Exclude<keyof Manners, 'answers' | 'blind' | 'room'>

/** Learns from a refusal how the same question has to be put; answers whether that is something new. */
export function learn(manners: Manners, text: string): boolean {
  const lesson = lessonOf(text)
  if (!lesson || manners[lesson]) return false
  manners[lesson] = true
  return true
}

function lessonOf(text: string): Lesson | undefined {
  if (isAboutSystem(text)) return 'noSystem'
  if (text.includes('max_completion_tokens')) return 'newLimit'
  if (/thought_?signature/i.test(text)) return 'wantsSignatures'
  if (/reasoning(_content|_details)?\b/.test(text)) {
    if (/unsupported|not supported|unknown|unrecogni[sz]ed|unexpected|extra|not (permitted|allowed)/i.test(text))
      return 'noEcho'
    if (/missing|must|required|pass/i.test(text)) return 'wantsThoughts'
  }
  return /tool.?call.?id/i.test(text) ? 'plainIds' : undefined
}

/** Some templates of local models say so as if their server had failed. */
export function isAboutSystem(text: string): boolean {
  return /system.{0,10}(role|message|prompt).{0,20}(not|n't) (supported|allowed)/i.test(text)
}
