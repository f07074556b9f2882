/** Takes what the user thinks of a conversation, and answers `{ ok: true }` when the maker has it together with the log. */
export const SESSION_FEEDBACK_PATH = '/api/desktop/session-feedback'
