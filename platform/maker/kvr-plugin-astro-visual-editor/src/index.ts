/** Where the editor's page reads and saves a site's repository. */
export const ASTRO_VISUAL_EDITOR_REPO_ROUTE = '/api/astro-visual-editor/repo'

export const name = 'kvr-plugin-astro-visual-editor'

export function apply(): void {}
