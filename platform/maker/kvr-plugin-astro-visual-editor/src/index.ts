/** Where the editor's page reads and saves a site's repository. */
export const ASTRO_VISUAL_EDITOR_REPO_ROUTE = '/api/astro-visual-editor/repo'
