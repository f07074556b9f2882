/*
 * Builds the starter project's files as text in memory and writes nothing; the caller puts them on
 * disk and adds the Astro configuration.
 */
import { hash } from 'node:crypto'
import { EDITOR_PACKAGE } from '../../editor/version.ts'
import { desktopLocalSiteHomepage } from './homepage.ts'

/** The files of a small project, by their relative paths, for when there is no template. */
export function starterFiles(name: string, editorVersion: string): Record<string, string> {
  // The package name comes from a digest because a project name may hold characters that npm
  // forbids: "website-" and 10 hex digits, the same for equal names.
  return {
    'package.json': json({
      name: `website-${hash('sha256', name).slice(0, 10)}`,
      private: true,
      version: '0.0.1',
      type: 'module',
      packageManager: 'pnpm@11.8.0',
      scripts: { dev: 'astro dev', build: 'astro build', preview: 'astro preview' },
      dependencies: { astro: '^7.0.0', [EDITOR_PACKAGE]: editorVersion },
    }),
    'pnpm-workspace.yaml': PNPM_WORKSPACE,
    'tsconfig.json': json({
      extends: 'astro/tsconfigs/strict',
      include: ['.astro/types.d.ts', '**/*'],
      exclude: ['dist'],
    }),
    '.gitignore': 'node_modules/\ndist/\n.astro/\n.DS_Store\n',
    'src/pages/index.astro': desktopLocalSiteHomepage(name),
  }
}

/**
 * Dependencies may run build scripts only if they are listed under allowBuilds.
 */
const PNPM_WORKSPACE = `packages: []
engineStrict: true
strictPeerDependencies: true
allowBuilds:
  esbuild: true
  sharp: true
`

function json(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`
}
