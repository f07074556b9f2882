export type PageId = 'sites' | 'tasks' | 'bots'

/** Where the index page says which of them the host serves; absent when it serves none. */
export const PAGES_GLOBAL = '__VELQUARIN_PAGES__'
