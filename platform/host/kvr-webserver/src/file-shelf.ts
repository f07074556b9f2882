import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'

const PREFIX = '/_kvr/files/'

const TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.map': 'application/json',
}

/** Files under addresses that name their content. */
export class FileShelf {
  private readonly files = new Map<string, string>()
  private readonly known = new Map<string, { stamp: string; address: string }>()

  addressOf(file: string): string {
    const { mtimeMs, size } = statSync(file)
    const stamp = `${mtimeMs} ${size}`
    const known = this.known.get(file)
    if (known?.stamp === stamp) return known.address
    const address = `${PREFIX}${hashOf(readFileSync(file))}/${path.basename(file)}`
    this.known.set(file, { stamp, address })
    this.files.set(address, file)
    return address
  }

  holds(address: string): boolean {
    return address.startsWith(PREFIX)
  }

  async serve(address: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = this.files.get(address)
    if (!file || (request.method !== 'GET' && request.method !== 'HEAD')) {
      response.writeHead(file ? 405 : 404).end()
      return
    }
    const content = await readFile(file)
    const unchanged = address.startsWith(`${PREFIX}${hashOf(content)}/`)
    response
      .writeHead(200, {
        'content-type': TYPES[path.extname(file)] ?? 'application/octet-stream',
        'content-length': content.length,
        'cache-control': unchanged ? 'public, max-age=31536000, immutable' : 'no-store',
        'x-content-type-options': 'nosniff',
      })
      .end(request.method === 'HEAD' ? undefined : content)
  }
}

function hashOf(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex').slice(0, 20)
}
