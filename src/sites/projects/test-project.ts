import { testFolder } from '../../common/test-folder.ts'
import { EDITOR_PACKAGE } from '../runtime/local-site-editor-version.ts'

export const EDITOR_MANIFEST = `node_modules/${EDITOR_PACKAGE}/package.json`

/** The manifest of a project that can be a site. */
export const MANIFEST = {
  scripts: { dev: 'astro dev' },
  dependencies: { astro: '^7.0.0', [EDITOR_PACKAGE]: '1.0.0' },
}

/** A project that can be added as it is, but for `files`. It has only the manifests of its packages. */
export function testProject(files: Record<string, unknown> = {}): string {
  return testFolder({
    'package.json': MANIFEST,
    'node_modules/astro/package.json': { name: 'astro', version: '7.1.0' },
    [EDITOR_MANIFEST]: { name: EDITOR_PACKAGE, version: '1.0.0' },
    ...files,
  })
}
