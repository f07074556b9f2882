/** The readable text of anything that was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || messageOf(error)
}
