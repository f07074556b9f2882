/** Where the editor's page reads and saves a site's repository. */
export const ASTRO_VISUAL_EDITOR_REPO_ROUTE = '/api/astro-visual-editor/repo'
/** Enough for every request but those that tell an agent what went wrong. */
export const ASTRO_VISUAL_EDITOR_MAX_REPO_REQUEST_BYTES = 8 * 1024

export const name = 'kvr-plugin-astro-visual-editor'

/** The page does the work. */
export function apply(): void {}
