import { mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { Context } from '@kestrove-ai/ravlin'
import { z } from 'zod'
import { resolvePath } from './folder.ts'
import type { Tool } from './tools.ts'
import { defineTool } from './tools.ts'

const MAX_FILE_BYTES = 10 * 1024 * 1024
const MAX_LINES = 2_000
const MAX_CHARACTERS = 60_000

const file = z.string().min(1).describe('Path of the file, absolute or relative to the working directory.')

export function fileTools(ctx: Context): Tool[] {
  return [
    defineTool({
      name: 'read',
      description: 'Read a text file, whole or from a line on.',
      parameters: z.object({
        path: file,
        offset: z.int().min(1).default(1).describe('First line to read.'),
        limit: z.int().min(1).max(MAX_LINES).default(MAX_LINES).describe('How many lines.'),
      }),
      execute: async (input, call) => {
        const text = await readText(await resolvePath(ctx, call, input.path))
        return excerpt(text, input.offset, input.limit)
      },
    }),
    defineTool({
      name: 'write',
      description: 'Create a file, or replace its whole content. Missing folders are made.',
      parameters: z.object({ path: file, content: z.string() }),
      execute: async (input, call) => {
        const target = await resolvePath(ctx, call, input.path)
        await mkdir(path.dirname(target), { recursive: true })
        await writeFile(target, input.content)
        return `Wrote ${target}.`
      },
    }),
    defineTool({
      name: 'edit',
      description: 'Replace a piece of a text file. The old text must stand in the file exactly once.',
      parameters: z.object({
        path: file,
        oldText: z.string().min(1).describe('The text to replace, exactly as it stands in the file.'),
        newText: z.string(),
        all: z.boolean().default(false).describe('Replace every occurrence.'),
      }),
      execute: async (input, call) => {
        const target = await resolvePath(ctx, call, input.path)
        const text = await readText(target)
        await writeFile(target, replaceText(text, input))
        return `Changed ${target}.`
      },
    }),
  ]
}

async function readText(target: string): Promise<string> {
  if ((await stat(target)).size > MAX_FILE_BYTES) throw new Error(`${target} is too large to be read as a whole.`)
  const bytes = await readFile(target)
  if (bytes.includes(0)) throw new Error(`${target} is not a text file.`)
  return bytes.toString('utf8')
}

function excerpt(text: string, offset: number, limit: number): string {
  const lines = text.split('\n')
  if (offset > lines.length) return `[The file has ${lines.length} lines.]`
  const wanted = lines.slice(offset - 1, offset - 1 + limit)
  let size = 0
  const shown = wanted.filter((line) => {
    size += line.length + 1
    return size <= MAX_CHARACTERS
  })
  if (!shown.length && wanted[0]) return `${wanted[0].slice(0, MAX_CHARACTERS)}\n[The rest of this line is left out.]`
  const next = offset + shown.length
  return next > lines.length
    ? shown.join('\n')
    : `${shown.join('\n')}\n[${lines.length} lines in all; go on with offset ${next}.]`
}

function replaceText(text: string, { oldText, newText, all }: { oldText: string; newText: string; all: boolean }) {
  // Models write line feeds, also where the file has both characters.
  const likeFile = (piece: string) => (text.includes('\r\n') ? piece.replace(/\r?\n/g, '\r\n') : piece)
  const pieces = text.split(likeFile(oldText))
  if (pieces.length === 1) throw new Error('The old text does not stand in the file. Read the file again.')
  if (pieces.length > 2 && !all) {
    throw new Error(`The old text stands in the file ${pieces.length - 1} times. Add lines around it, or set "all".`)
  }
  return pieces.join(likeFile(newText))
}
