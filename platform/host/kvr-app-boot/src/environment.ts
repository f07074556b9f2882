import { readFileSync } from 'node:fs'
import path from 'node:path'
import { parseEnv } from 'node:util'
import { resolveKvrHome } from '@kestrove-ai/kvr-home-paths'
import type { LayeredEnvironment } from '@kestrove-ai/kvr-launch-environment'

export type { LayeredEnvironment }

/** The process environment, over the `.env` file of the working directory, over that of the host's home. */
export function loadLayeredEnv(app: string, cwd: string): LayeredEnvironment {
  const files = [path.join(cwd, '.env'), path.join(resolveKvrHome(), '.env')]
  const layers = [
    { source: 'process', values: { ...process.env } },
    ...files.map((source) => ({ source, values: readEnvFile(app, source) })),
  ]
  return {
    get(name, from) {
      for (const { source, values } of layers) {
        const value = from === undefined || from === source ? values[name] : undefined
        if (value !== undefined) return { value, source }
      }
      return undefined
    },
  }
}

function readEnvFile(app: string, file: string): NodeJS.Dict<string> {
  try {
    return parseEnv(readFileSync(file, 'utf8'))
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    // Some keep a folder of that name, and no such file is worth a failed start.
    if (code !== 'ENOENT' && code !== 'EISDIR') console.warn(`${app}: ${file} is left out: ${message}`)
    return {}
  }
}
