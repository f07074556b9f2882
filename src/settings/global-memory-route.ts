/*
 * Serves the memory file to the page: GET answers its text, PUT replaces it as a whole. A body
 * passes the parser and then the length check before anything is written. Refusals are ordinary
 * answers, while errors of the file system go to reportError and give a 500.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { error, isExactRecord } from '../common/desktop-loopback.ts'
import { answerPrivateRequest } from '../common/private-route.ts'
import { readGlobalMemoryFile, writeGlobalMemoryFile } from './global-memory.ts'
import { isGlobalMemoryTooLong } from './global-memory-contract.ts'

/**
 * 4000 UTF-16 units take at most 12000 bytes in UTF-8, which leaves room for the JSON around them.
 */
const MAX_GLOBAL_MEMORY_BODY_BYTES = 16 * 1024

/** The settings page reads and replaces the memory. */
export async function handleGlobalMemoryRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  file: string,
  reportError: (operation: string, cause: unknown) => void,
): Promise<void> {
  await answerPrivateRequest(request, response, expectedOrigin, {
    GET: {
      // Only a missing file gives undefined and so an empty text; other read errors reject, lest
      // the page show an empty memory and save over it.
      run: async () => ({ value: { content: (await readGlobalMemoryFile(file)) ?? '' } }),
      failure: { status: 500, message: 'global memory unavailable' },
      report: (cause) => reportError('read global memory', cause),
    },
    PUT: {
      body: { maxBytes: MAX_GLOBAL_MEMORY_BODY_BYTES, parse: parseContent, invalid: 'invalid global memory request' },
      run: async (content: string) => {
        // Returned rather than thrown, so it keeps its own status and isn't reported.
        if (isGlobalMemoryTooLong(content)) return { status: 413, value: error('global memory is too long') }
        await writeGlobalMemoryFile(file, content)
        return { value: { accepted: true } }
      },
      failure: { status: 500, message: 'global memory could not be saved' },
      report: (cause) => reportError('write global memory', cause),
    },
  })
}

function parseContent(value: unknown): string | undefined {
  // An empty string is valid and clears the memory; only undefined means refused.
  return isExactRecord(value, 'content') && typeof value.content === 'string' ? value.content : undefined
}
