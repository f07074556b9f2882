/** The service `sessionController`. */
export interface SessionController {
  /**
   * Runs `remove` while nobody can open the session, after it was closed here. Refuses a session that
   * works, that is being deleted already, or that another process has open.
   */
  deleteSession(id: string, remove: () => Promise<void>): Promise<void>
}
