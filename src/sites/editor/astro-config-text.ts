/** Opens whatever this application has written into a configuration. */
export const MANAGED_MARKER = '/* velquarin:astro-visual-editor-config:v1 */'

/** The folders in which the host and agents write files before they put them in place. */
export const TEMPORARY_GLOBS = ['**/.*.tmpdir', '**/.*.tmpdir/**']

const BACKUP_GLOBS = ['.vlq-editor-update-*', '.vlq-dependency-sync-*'].flatMap((name) => [
  `**/${name}`,
  `**/${name}/**`,
])

const TOOLBAR_COMMENT = '// 禁用 Astro 自带 Dev Toolbar，避免它的 Inspect 覆盖层与 KVR picker 叠加。'
const WATCHER_COMMENT = '// KVR/Codex 使用相邻临时目录原子写入；忽略它们可避免 Windows watcher 短暂报 EBUSY。'
const BACKUP_COMMENT = '// Rollback backups rename node_modules; exclude them before Vite traverses their dependencies.'

const EDITOR_IMPORT = `import astroVisualEditor from '@velquarin/astro-visual-editor';`
const EDITOR_CALL = 'astroVisualEditor({ projectRoot: import.meta.dirname }),'
/** In a configuration with "@ts-check" the lines below would else fail the project's own checks. */
const UNCHECKED = '// @ts-ignore'
const TEMPORARY_LINES = TEMPORARY_GLOBS.map((glob) => `          '${glob}',`)

export function newAstroConfig(): string {
  return lines('\n', [
    MANAGED_MARKER,
    `import { defineConfig } from 'astro/config';`,
    EDITOR_IMPORT,
    '',
    'export default defineConfig({',
    `  ${TOOLBAR_COMMENT}`,
    '  devToolbar: { enabled: false },',
    '  vite: {',
    '    server: {',
    '      watch: {',
    '        ignored: [',
    `          ${WATCHER_COMMENT}`,
    ...TEMPORARY_LINES,
    '        ],',
    '      },',
    '    },',
    '  },',
    '  integrations: [',
    `    ${UNCHECKED}`,
    `    ${EDITOR_CALL}`,
    '  ],',
    '});',
  ])
}

/** What a project's own configuration is wrapped in. */
export interface ManagedBlock {
  /** The value that the project exported, with the semicolon after it. */
  base: string
  /** Whether the project has the editor among its integrations already. */
  hasEditor: boolean
  lineBreak: string
  /** Free in the project's file. */
  names: { base: string; defineConfig: string; ignored: string }
}

export function managedBlock({ base, hasEditor, lineBreak, names }: ManagedBlock): string {
  const { base: config, ignored } = names
  return lines(lineBreak, [
    MANAGED_MARKER,
    `import { defineConfig as ${names.defineConfig} } from 'astro/config';`,
    ...(hasEditor ? [] : [EDITOR_IMPORT]),
    '',
    `const ${config} = ${base}`,
    `const ${ignored} = ${config}.vite?.server?.watch?.ignored;`,
    '',
    UNCHECKED,
    `export default ${names.defineConfig}({`,
    `  ...${config},`,
    `  ${TOOLBAR_COMMENT}`,
    '  devToolbar: {',
    `    ...${config}.devToolbar,`,
    '    enabled: false,',
    '  },',
    '  vite: {',
    `    ...${config}.vite,`,
    '    server: {',
    `      ...${config}.vite?.server,`,
    '      watch: {',
    `        ...${config}.vite?.server?.watch,`,
    '        ignored: [',
    `          ...(Array.isArray(${ignored})`,
    `            ? ${ignored}`,
    `            : ${ignored} == null`,
    '              ? []',
    `              : [${ignored}]`,
    `            ).filter((pattern) => ${TEMPORARY_GLOBS.map((glob) => `pattern !== '${glob}'`).join(' && ')}),`,
    `          ${WATCHER_COMMENT}`,
    ...TEMPORARY_LINES,
    '        ],',
    '      },',
    '    },',
    '  },',
    ...(hasEditor
      ? [`  integrations: ${config}.integrations ?? [],`]
      : [
          '  integrations: [',
          `    ${UNCHECKED}`,
          `    ${EDITOR_CALL}`,
          `    ...(${config}.integrations ?? []),`,
          '  ],',
        ]),
    '});',
  ])
}

/** Entries for the watcher's exclusions that keep it out of the packages which an update or a sync has set aside. */
export function backupEntries(present: readonly string[], indent: string, lineBreak: string): string {
  const missing = BACKUP_GLOBS.filter((glob) => !present.includes(glob))
  if (!missing.length) return ''
  const entries = [BACKUP_COMMENT, ...missing.map((glob) => `'${glob}',`)]
  return (
    lineBreak +
    lines(
      lineBreak,
      entries.map((entry) => `${indent}${entry}`),
    )
  )
}

function lines(lineBreak: string, texts: readonly string[]): string {
  return texts.map((text) => text + lineBreak).join('')
}
