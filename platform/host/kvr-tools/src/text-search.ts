// Runs in a thread of its own, which reads one file after the other without a pause: that is many times faster than
// to ask for each of them, and nobody else waits for it.
import { readFileSync, statSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { foundFiles } from './found-files.ts'

export interface TextSearch {
  directory: string
  pattern: string
  text: string
  maxMatches: number
}

const MAX_SEARCHED_BYTES = 1024 * 1024

parentPort?.postMessage(await search(workerData))

/** Lines such as "src/a.ts:2: const a = 1". */
async function search({ directory, pattern, text, maxMatches }: TextSearch): Promise<string[]> {
  const found: string[] = []
  for await (const { file, name, isFile } of foundFiles(directory, pattern)) {
    for (const line of isFile ? matchingLines(file, text) : []) {
      if (found.push(`${name}:${line}`) === maxMatches) return found
    }
  }
  return found
}

function matchingLines(file: string, text: string): string[] {
  const bytes = readIfSmall(file)
  if (!bytes?.includes(text) || bytes.includes(0)) return []
  return bytes
    .toString('utf8')
    .split('\n')
    .flatMap((line, index) => (line.includes(text) ? [`${index + 1}: ${line.trim().slice(0, 200)}`] : []))
}

function readIfSmall(file: string): Buffer | undefined {
  try {
    return statSync(file).size > MAX_SEARCHED_BYTES ? undefined : readFileSync(file)
  } catch {
    // It has gone meanwhile, or belongs to somebody else.
    return undefined
  }
}
