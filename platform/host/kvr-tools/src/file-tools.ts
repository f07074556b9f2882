import { isUtf8 } from 'node:buffer'
import { access, constants, readFile, stat } from 'node:fs/promises'
import { writeFileAtomic } from '@kestrove-ai/kvr-atomic-write'
import type { Context } from '@kestrove-ai/ravlin'
import type { Rewrite } from './folder.ts'
import { permissionToChange, permissionToRead, readablePath, writablePath } from './folder.ts'
import type { Tool } from './tool.ts'
import { defineTool, textOutput } from './tool.ts'

const MAX_FILE_BYTES = 10 * 1024 * 1024
const MAX_LINES = 2_000
const MAX_CHARACTERS = 60_000

const file = {
  type: 'string',
  required: true,
  description: 'Path of the file, relative to the working directory or absolute.',
} as const

export function fileTools(ctx: Context): Tool[] {
  return [
    defineTool({
      name: 'read',
      description: 'Read a text file, whole or from a line on.',
      parameters: {
        path: file,
        offset: { type: 'integer', description: 'First line to read, 1 unless given.' },
        limit: { type: 'integer', description: `How many lines, at most ${MAX_LINES}.` },
      },
      output: textOutput,
      permission: ({ path }, call) => permissionToRead(ctx, call, path),
      presentCall: ({ path, offset: line }) => ({ title: 'Read file', kind: 'read', locations: [{ path, line }] }),
      execute: async (input, call) => {
        const text = (await readText(await readablePath(ctx, call, input.path))).toString()
        const limit = Math.min(Math.max(1, input.limit ?? MAX_LINES), MAX_LINES)
        return excerpt(text, Math.max(1, input.offset ?? 1), limit)
      },
    }),
    defineTool({
      name: 'write',
      description: 'Create a file, or replace its whole content. Missing folders are made.',
      parameters: { path: file, content: { type: 'string', required: true } },
      output: textOutput,
      permission: (input, call) => permissionToChange(ctx, call, input.path, replacing(input)),
      presentCall: ({ path }) => ({ title: 'Write file', kind: 'edit', locations: [{ path }] }),
      execute: async (input, call) => {
        const target = await writablePath(ctx, call, input.path, replacing(input))
        await writeText(target, input.content)
        return `Wrote ${target}.`
      },
    }),
    defineTool({
      name: 'edit',
      description: 'Replace a piece of a text file. The old text must stand in the file exactly once.',
      parameters: {
        path: file,
        oldText: { type: 'string', required: true, description: 'The text to replace, exactly as in the file.' },
        newText: { type: 'string', required: true },
        all: { type: 'boolean', description: 'Replace every occurrence.' },
      },
      output: textOutput,
      permission: (input, call) => permissionToChange(ctx, call, input.path, editing(input)),
      presentCall: ({ path }) => ({ title: 'Edit file', kind: 'edit', locations: [{ path }] }),
      execute: async (input, call) => {
        const target = await writablePath(ctx, call, input.path, editing(input))
        await writeText(target, (await editing(input)(target)).after)
        return `Changed ${target}.`
      },
    }),
  ]
}

function replacing({ content: after }: { content: string }): Rewrite {
  return async (target) => ({ before: await readText(target).then(String, () => ''), after })
}

function editing(input: Edit): Rewrite {
  return async (target) => {
    const bytes = await readText(target)
    // What is read as another encoding cannot be written back.
    if (!isUtf8(bytes)) throw new Error(`${target} is not in UTF-8 and would be damaged. Change it in the shell.`)
    const before = bytes.toString()
    return { before, after: replaceText(before, input) }
  }
}

async function readText(target: string): Promise<Buffer> {
  const info = await stat(target)
  // Reading a pipe or a device may never end.
  if (!info.isFile()) throw new Error(`${target} is not a file.`)
  if (info.size > MAX_FILE_BYTES) throw new Error(`${target} is too large to be read as a whole.`)
  const bytes = await readFile(target)
  if (bytes.includes(0)) throw new Error(`${target} is not a text file.`)
  return bytes
}

/** Also when the host dies meanwhile, the file has its former text or the new one. */
async function writeText(target: string, text: string): Promise<void> {
  const info = await stat(target).catch((error) => {
    if (error.code === 'ENOENT') return undefined
    throw error
  })
  if (info && !info.isFile()) throw new Error(`${target} is not a file.`)
  if (info) await access(target, constants.W_OK)
  await writeFileAtomic(target, text, { mode: info ? info.mode & 0o7777 : 0o666 & ~process.umask() })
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
  if (!shown.length && wanted[0])
    return `${wanted[0].slice(0, MAX_CHARACTERS)}\n[The rest of this line is left out; go on with offset ${offset + 1}.]`
  const next = offset + shown.length
  return next > lines.length
    ? shown.join('\n')
    : `${shown.join('\n')}\n[${lines.length} lines in all; go on with offset ${next}.]`
}

interface Edit {
  oldText: string
  newText: string
  all?: boolean
}

function replaceText(text: string, { oldText, newText, all }: Edit): string {
  if (!oldText) throw new Error('The old text is empty. Use "write" for a new file.')
  // Models write line feeds, also where the file has both characters.
  const likeFile = (piece: string) => (text.includes('\r\n') ? piece.replace(/\r?\n/g, '\r\n') : piece)
  const pieces = text.split(text.includes(oldText) ? oldText : likeFile(oldText))
  if (pieces.length === 1) throw new Error('The old text does not stand in the file. Read the file again.')
  if (pieces.length > 2 && !all) {
    throw new Error(`The old text stands in the file ${pieces.length - 1} times. Add lines around it, or set "all".`)
  }
  return pieces.join(likeFile(newText))
}
