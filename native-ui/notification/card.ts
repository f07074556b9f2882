/**
 * Turns the untyped detail of an event into a card that can be drawn. readCard gives undefined
 * unless the title is a string with content and the body a string, which may be empty. Below that
 * level it drops single parts and keeps the rest: an action without an id or label goes, and a
 * reply needs both of its texts.
 */
export interface Card {
  title: string
  body: string
  actions: readonly CardAction[]
  reply?: { placeholder: string; submitLabel: string }
}

export interface CardAction {
  id: string
  label: string
  primary: boolean
}

/** What can't be used of a card is left out; without a title and a text it is none. */
export function readCard(detail: unknown): Card | undefined {
  const { title, body, actions, reply } = fieldsOf(detail)
  if (!isName(title) || typeof body !== 'string') return
  const { placeholder, submitLabel } = fieldsOf(reply)
  return {
    title,
    body,
    actions: Array.isArray(actions) ? actions.flatMap(readAction) : [],
    reply:
      typeof placeholder === 'string' && typeof submitLabel === 'string' ? { placeholder, submitLabel } : undefined,
  }
}

/**
 * Returns a list of one or none, so that flatMap leaves out what can't be used. Only a literal
 * true makes an action primary.
 */
function readAction(action: unknown): CardAction[] {
  const { id, label, primary } = fieldsOf(action)
  return isName(id) && isName(label) ? [{ id, label, primary: primary === true }] : []
}

/**
 * Anything without fields becomes an empty object, because taking fields from null or undefined
 * would throw.
 */
function fieldsOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
