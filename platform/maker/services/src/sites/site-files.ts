import { execFile } from 'node:child_process'
import { cpSync, createReadStream, existsSync, rmSync, statSync } from 'node:fs'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import type { Call } from '../server.ts'

/** Has a project's own script build it, and puts what comes of it where visitors get it. */
export async function buildSite(project: string, folder: string, registry: string, signal: AbortSignal): Promise<void> {
  // On Windows npm is a script, which only a shell runs.
  const options = { cwd: project, shell: true, signal, env: { ...process.env, npm_config_registry: registry } }
  for (const command of ['npm ci --no-audit --no-fund', 'npm run build']) await promisify(execFile)(command, options)
  rmSync(folder, { recursive: true, force: true })
  cpSync(path.join(project, 'dist'), folder, { recursive: true })
}

const TYPES: Record<string, string> = {
  css: 'text/css; charset=utf-8',
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  svg: 'image/svg+xml',
}

/** Answers a file of a built site, as web hosts do. */
export async function sendFile({ response, url }: Pick<Call, 'response' | 'url'>, folder = ''): Promise<void> {
  // Whatever the address holds, it does not lead out of the folder.
  const asked = path.join(folder, path.normalize(`/${decodeURIComponent(url.pathname)}`))
  const isFolder = statSync(asked, { throwIfNoEntry: false })?.isDirectory()
  const file = isFolder ? path.join(asked, 'index.html') : asked
  if (!folder || !existsSync(file)) return void response.writeHead(404).end()
  const type = TYPES[path.extname(file).slice(1)]
  response.writeHead(200, { ...(type && { 'content-type': type }), 'cache-control': 'no-store' })
  await pipeline(createReadStream(file), response)
}
