/** Cancelable, and sent before a conversation is shown that the user has asked for elsewhere than on the page. */
export const DESKTOP_SHOW_CONVERSATION_EVENT = 'kvr-desktop:show-conversation'

/** A listener that cancels the event takes over, and may call `proceed` later. */
export function showConversation(proceed: () => void): void {
  const event = new CustomEvent(DESKTOP_SHOW_CONVERSATION_EVENT, { cancelable: true, detail: { proceed } })
  if (window.dispatchEvent(event)) proceed()
}
