import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { withFileLock, writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import { entryAt } from '../runtime/project-file.ts'
import { AstroConfigSource, type DefaultExport, type Range, word } from './astro-config-source.ts'
import { backupEntries, MANAGED_MARKER, managedBlock, newAstroConfig, TEMPORARY_GLOBS } from './astro-config-text.ts'
import { EDITOR_PACKAGE } from './version.ts'

/** All that Astro would read. Only the first is ever written here. */
export const ASTRO_CONFIG_FILES = ['mjs', 'js', 'ts', 'mts', 'cjs', 'cts'].map((end) => `astro.config.${end}`)
const CONFIG_FILE = ASTRO_CONFIG_FILES[0]!
const MAX_CONFIG_BYTES = 1024 * 1024
const EDITOR_NAME = 'astroVisualEditor'
const WATCH_IGNORED = ['vite', 'server', 'watch', 'ignored']

/**
 * Makes the visual editor work in a project, and keeps everything else that its configuration says. Answers whether the
 * file was written; what can't be understood is refused and stays as it is. In a `newProject` the dev server also passes
 * over packages that were set aside.
 */
export async function ensureAstroVisualEditorConfig(
  root: string,
  { newProject = false }: { newProject?: boolean } = {},
): Promise<boolean> {
  if (!(await stat(root)).isDirectory()) throw new Error('Astro project root is not a directory')
  const file = path.join(root, CONFIG_FILE)
  const finish = newProject ? withProjectBackupIgnores : (text: string) => text
  return await withFileLock(file, async () => {
    const mode = await editableMode(root)
    if (mode === undefined) {
      await writeFileAtomic(file, finish(newAstroConfig()), { mode: 0o644 })
      return true
    }
    const text = await readFile(file, 'utf8')
    const wanted = finish(renderAstroVisualEditorConfig(text))
    if (wanted === text) return false
    if ((await readFile(file, 'utf8')) !== text) {
      throw new Error('Astro configuration changed while it was being prepared')
    }
    await writeFileAtomic(file, wanted, { mode: mode || 0o644 })
    return true
  })
}

/** Whether the editor works with this configuration as it is. Nothing of it runs. */
export function isAstroVisualEditorConfigSource(text: string): boolean {
  try {
    const source = new AstroConfigSource(text)
    const exported = source.defaultExport()
    const config = source.configObject(exported.expression)
    return source.defaultImport(EDITOR_PACKAGE) === EDITOR_NAME && !!config && isReady(source, exported, config)
  } catch {
    return false
  }
}

/** The permissions of the one configuration file; nothing where there is none. */
async function editableMode(root: string): Promise<number | undefined> {
  const [config, ...others] = await Promise.all(ASTRO_CONFIG_FILES.map((name) => entryAt(path.join(root, name))))
  if (others.some(Boolean)) throw new Error('Astro project has a conflicting non-mjs configuration file')
  if (!config) return undefined
  if (!config.isFile() || config.size > MAX_CONFIG_BYTES) {
    throw new Error('Astro configuration is not a safe editable file')
  }
  return config.mode & 0o777
}

/** The text with the project's configuration inside a managed block, or as it is when nothing is missing. */
function renderAstroVisualEditorConfig(text: string): string {
  if (text.includes('\0')) throw new Error('Astro configuration contains a null byte')
  if (isAstroVisualEditorConfigSource(text)) return text
  if (text.includes(MANAGED_MARKER)) throw new Error('Managed Astro visual-editor configuration is incomplete')
  const source = new AstroConfigSource(text)
  const { start, end, expression } = source.defaultExport()
  const hasEditor = importsEditor(source, expression)
  const value = source.trim(expression)
  const before = text.slice(0, start)
  const after = text.slice(end)
  const lineBreak = lineBreakOf(text)
  const block = managedBlock({
    // The semicolon comes before a comment that ends the line.
    base: `${text.slice(expression.start, value.end)};${text.slice(value.end, expression.end)}`.trim(),
    hasEditor,
    lineBreak,
    names: {
      base: uniqueName(text, '__vlqBaseConfig'),
      defineConfig: uniqueName(text, '__vlqDefineConfig'),
      ignored: uniqueName(text, '__vlqWatchIgnored'),
    },
  })
  const first = before && !/[\r\n]$/.test(before) ? lineBreak : ''
  const last = after && !/^[\r\n]/.test(after) ? lineBreak : ''
  return `${before}${first}${block}${last}${after}`
}

/** An import that is not used as it must be can't be mended from outside. */
function importsEditor(source: AstroConfigSource, expression: Range): boolean {
  const name = source.defaultImport(EDITOR_PACKAGE)
  if (name === undefined) {
    if (!new RegExp(word(EDITOR_NAME)).test(source.mask)) return false
    throw new Error(`Astro configuration already declares ${EDITOR_NAME}`)
  }
  if (name !== EDITOR_NAME) throw new Error('Astro visual-editor integration uses an unsupported import name')
  const integrations = source.property(source.configObject(expression), 'integrations')
  if (hasEditorCall(source, integrations)) return true
  throw new Error('Astro visual-editor integration is missing its required projectRoot')
}

function isReady(source: AstroConfigSource, exported: DefaultExport, config: Range): boolean {
  const toolbar = source.property(config, 'devToolbar', 'enabled')
  const ignored = staticTexts(source, source.property(config, ...WATCH_IGNORED))
  const integrations = source.property(config, 'integrations')
  return (
    !!toolbar &&
    source.code(toolbar) === 'false' &&
    TEMPORARY_GLOBS.every((glob) => ignored?.includes(glob)) &&
    !!integrations &&
    (hasEditorCall(source, integrations) || hasEditorInBase(source, exported, integrations))
  )
}

function hasEditorCall(source: AstroConfigSource, integrations: Range | undefined): boolean {
  const list = integrations && source.literal(integrations, '[', ']')
  return !!list && !!source.entries(list)?.some((entry) => isEditorCall(source, entry))
}

function isEditorCall(source: AstroConfigSource, entry: Range): boolean {
  const call = source.call(entry)
  const projectRoot = call && source.property(source.literal(call.argument, '{', '}'), 'projectRoot')
  return (
    call?.name === EDITOR_NAME && !!projectRoot && /^import\s*\.\s*meta\s*\.\s*dirname$/.test(source.code(projectRoot))
  )
}

/** A managed block takes over the integrations of the project's own configuration, where the editor may be. */
function hasEditorInBase(source: AstroConfigSource, exported: DefaultExport, integrations: Range): boolean {
  const base = BASE_INTEGRATIONS.exec(source.code(integrations))?.[1]
  if (!base || !source.text.includes(MANAGED_MARKER)) return false
  const [found, second] = source.mask.matchAll(new RegExp(`${word('const')}\\s+${word(base)}\\s*=`, 'g'))
  if (!found || second || found.index > exported.start) return false
  const start = found.index + found[0].length
  const end = source.findOutsideBrackets(';', { start, end: exported.start })
  if (end === undefined || end === exported.start) return false
  return hasEditorCall(source, source.property(source.configObject({ start, end }), 'integrations'))
}

const BASE_INTEGRATIONS = /^([A-Za-z_$][\w$]*)\s*\.\s*integrations\s*\?\?\s*\[\s*\]$/

/** The entries of a list that are plain strings; nothing when there is no such list. */
function staticTexts(source: AstroConfigSource, value: Range | undefined): string[] | undefined {
  const list = value && source.literal(value, '[', ']')
  return list && source.entries(list)?.flatMap((entry) => staticText(source.text.slice(entry.start, entry.end)) ?? [])
}

function staticText(entry: string): string | undefined {
  BLANKS_AND_COMMENTS.lastIndex = 0
  let start = 0
  while (BLANKS_AND_COMMENTS.test(entry)) start = BLANKS_AND_COMMENTS.lastIndex
  return /^(['"])((?:(?!\1)[^\\\r\n])*)\1$/.exec(entry.slice(start).trim())?.[2]
}

const BLANKS_AND_COMMENTS = /\s+|\/\/[^\r\n]*|\/\*[\s\S]*?\*\//y

function withProjectBackupIgnores(text: string): string {
  const source = new AstroConfigSource(text)
  const value = source.property(source.configObject(source.defaultExport().expression), ...WATCH_IGNORED)
  const present = staticTexts(source, value)
  if (!value || !present) throw new Error('New Astro project has no editable watch exclusions')
  const [indent] = /^[ \t]*/.exec(
    text
      .slice(0, value.start)
      .split(/[\r\n]/)
      .at(-1)!,
  )!
  const inside = value.start + 1
  return `${text.slice(0, inside)}${backupEntries(present, `${indent}  `, lineBreakOf(text))}${text.slice(inside)}`
}

function lineBreakOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n'
}

/** The name itself, or with a number after it when the file uses it for something. */
function uniqueName(text: string, name: string): string {
  const taken = new Set(text.match(/[\w$]+/g))
  let candidate = name
  for (let number = 1; taken.has(candidate); number++) candidate = `${name}${number}`
  return candidate
}
