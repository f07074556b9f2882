import { glob, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { resolvePath } from './folder.ts'
import type { Tool } from './tools.ts'
import { defineTool } from './tools.ts'

const MAX_FILES = 500
const MAX_MATCHES = 200
const MAX_SEARCHED_BYTES = 1024 * 1024
const LEFT_OUT = new Set(['node_modules', '.git'])

const folder = z.string().optional().describe('Folder to look in; without it the working directory.')

export function searchTools(ctx: Context): Tool[] {
  return [
    defineTool({
      name: 'list',
      description: 'List files and folders whose path matches a pattern such as "*" or "src/**/*.ts".',
      parameters: z.object({ pattern: z.string().default('*'), path: folder }),
      execute: async (input, call) => {
        const found: string[] = []
        for await (const entry of files(await resolvePath(ctx, call, input.path), input.pattern, call.signal)) {
          if (found.push(entry.name) === MAX_FILES)
            return `${found.join('\n')}\n[There are more. Use a narrower pattern.]`
        }
        return found.sort().join('\n') || 'Nothing matches.'
      },
    }),
    defineTool({
      name: 'search',
      description: 'Find the lines of text files that hold a text, exactly as written.',
      parameters: z.object({
        text: z.string().min(1),
        pattern: z.string().default('**/*').describe('Which files to search, such as "**/*.ts".'),
        path: folder,
      }),
      execute: async (input, call) => {
        const found: string[] = []
        for await (const entry of files(await resolvePath(ctx, call, input.path), input.pattern, call.signal)) {
          for (const line of await matchingLines(entry.file, input.text)) {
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
  for await (const entry of glob(pattern, { cwd: directory, withFileTypes: true, exclude })) {
    signal.throwIfAborted()
    const file = path.join(entry.parentPath, entry.name)
    yield { file, name: path.relative(directory, file) + (entry.isDirectory() ? path.sep : '') }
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
