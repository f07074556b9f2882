import { glob, readFile, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { isWithin, ownFiles } from '@kestrove-ai/kvr-fs'
import type { Context } from '@kestrove-ai/ravlin'
import { permissionToRead, readablePath } from './folder.ts'
import type { Tool } from './tool.ts'
import { defineTool, textOutput } from './tool.ts'

const MAX_FILES = 500
const MAX_MATCHES = 200
const MAX_SEARCHED_BYTES = 1024 * 1024
const LEFT_OUT = new Set(['node_modules', '.git'])

const folder = { type: 'string', description: 'Folder to look in; without it the working directory.' } as const

export function searchTools(ctx: Context): Tool[] {
  return [
    defineTool({
      name: 'list',
      description: 'List files and folders whose path matches a pattern such as "*" or "src/**/*.ts".',
      parameters: { pattern: { type: 'string', description: '"*" unless given.' }, path: folder },
      output: textOutput,
      permission: ({ path }, call) => permissionToRead(ctx, call, path),
      presentCall: ({ path }) => ({ title: 'List files', kind: 'search', locations: path ? [{ path }] : undefined }),
      execute: async ({ path, pattern = '*' }, call) => {
        const found: string[] = []
        for await (const entry of files(await readablePath(ctx, call, path), pattern, call.signal)) {
          if (found.push(entry.name) === MAX_FILES) {
            return `${found.join('\n')}\n[There are more. Use a narrower pattern.]`
          }
        }
        return found.sort().join('\n') || 'Nothing matches.'
      },
    }),
    defineTool({
      name: 'search',
      description: 'Find the lines of text files that hold a text, exactly as written.',
      parameters: {
        text: { type: 'string', required: true },
        pattern: { type: 'string', description: 'Which files to search, such as "**/*.ts"; all unless given.' },
        path: folder,
      },
      output: textOutput,
      permission: ({ path }, call) => permissionToRead(ctx, call, path),
      presentCall: ({ path }) => ({ title: 'Search files', kind: 'search', locations: path ? [{ path }] : undefined }),
      execute: async ({ text, path, pattern = '**/*' }, call) => {
        const found: string[] = []
        for await (const entry of files(await readablePath(ctx, call, path), pattern, call.signal)) {
          for (const line of entry.link ? [] : await matchingLines(entry.file, text)) {
            if (found.push(`${entry.name}:${line}`) === MAX_MATCHES) {
              return `${found.join('\n')}\n[There are more. Search for a longer text or in fewer files.]`
            }
          }
        }
        return found.join('\n') || 'Nothing found.'
      },
    }),
  ]
}

async function* files(directory: string, pattern: string, signal: AbortSignal) {
  await stat(directory)
  const exclude = (entry: { name: string }) => LEFT_OUT.has(entry.name)
  const isOwn = await ownFiles()
  const within = new Map<string, boolean>()
  for await (const entry of glob(pattern, { cwd: directory, withFileTypes: true, exclude })) {
    signal.throwIfAborted()
    const { parentPath, name } = entry
    // A pattern can lead out of the folder too, by itself or through a link.
    if (!within.has(parentPath)) {
      const parent = await realpath(parentPath)
      within.set(parentPath, isWithin(directory, parent) && !isOwn(parent))
    }
    if (!within.get(parentPath)) continue
    const file = path.join(parentPath, name)
    const shown = path.relative(directory, file) + (entry.isDirectory() ? path.sep : '')
    yield { file, name: shown, link: entry.isSymbolicLink() }
  }
}

async function matchingLines(file: string, text: string): Promise<string[]> {
  const info = await stat(file).catch(() => undefined)
  if (!info?.isFile() || info.size > MAX_SEARCHED_BYTES) return []
  const bytes = await readFile(file).catch(() => Buffer.alloc(0))
  if (!bytes.includes(text) || bytes.includes(0)) return []
  return bytes
    .toString('utf8')
    .split('\n')
    .flatMap((line, index) => (line.includes(text) ? [`${index + 1}: ${line.trim().slice(0, 200)}`] : []))
}
