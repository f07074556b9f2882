import { createRequire } from 'node:module'
import type { Context } from '@kestrove-ai/ravlin'
import { permissionToRead, readablePath } from './folder.ts'
import { foundFiles } from './found-files.ts'
import type { FoundText, TextSearch } from './text-search.ts'
import type { Tool } from './tool.ts'
import { defineTool, textOutput } from './tool.ts'
import { runWorker } from './worker.ts'

const textSearch = createRequire(import.meta.url).resolve('@kestrove-ai/kvr-tools/text-search')

const MAX_FILES = 500
const MAX_MATCHES = 200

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
        for await (const entry of foundFiles(await readablePath(ctx, call, path), pattern)) {
          call.signal.throwIfAborted()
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
        const directory = await readablePath(ctx, call, path)
        const workerData: TextSearch = { directory, pattern, text, maxMatches: MAX_MATCHES }
        const { lines, passedOver } = await runWorker<FoundText>(textSearch, { workerData }, call.signal)
        const isCut = lines.length === MAX_MATCHES
        if (!lines.length) lines.push('Nothing found.')
        if (isCut) lines.push('[There are more. Search for a longer text or in fewer files.]')
        if (passedOver.length) lines.push(`[Too large to be searched, use the shell: ${passedOver.join(', ')}]`)
        return lines.join('\n')
      },
    }),
  ]
}
