import { createHash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'

const PREFIX = '/_kvr/files/'

/** Beside a script, what it loads later: files that name their content themselves. */
const LATER = /^(\/_kvr\/files\/[^/]+\/)later\/([\w-]+\.js)$/

const TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.map': 'application/json',
}

/** Files under addresses that name their content. */
export class FileShelf {
  private readonly files = new Map<string, string>()
  private readonly folders = new Map<string, string>()
  private readonly together = new Map<string, readonly string[]>()
  private readonly known = new Map<string, { stamp: string; address: string }>()

  addressOf(file: string): string {
    const { mtimeMs, size } = statSync(file)
    const stamp = `${mtimeMs} ${size}`
    const known = this.known.get(file)
    if (known?.stamp === stamp) return known.address
    const place = `${PREFIX}${hashOf(readFileSync(file))}/`
    const address = place + path.basename(file)
    this.known.set(file, { stamp, address })
    this.files.set(address, file)
    this.folders.set(place, path.dirname(file))
    return address
  }

  /** One address for the scripts of several, in their order. */
  addressOfAll(addresses: readonly string[]): string {
    const address = `${PREFIX}${hashOf(Buffer.from(addresses.join('\n')))}/client.js`
    this.together.set(address, addresses)
    return address
  }

  holds(address: string): boolean {
    return address.startsWith(PREFIX)
  }

  has(address: string): boolean {
    return this.files.has(address)
  }

  async serve(address: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const later = this.later(address)
    const named = this.together.get(address) ?? (this.files.has(address) ? [address] : [])
    const files = later ? [later] : named.map((one) => this.files.get(one)!)
    if (!files.length || (request.method !== 'GET' && request.method !== 'HEAD')) {
      response.writeHead(files.length ? 405 : 404).end()
      return
    }
    const contents = await Promise.all(files.map((file) => readFile(file))).catch((error: NodeJS.ErrnoException) => {
      if (!later || error.code !== 'ENOENT') throw error
    })
    if (!contents) {
      response.writeHead(404).end()
      return
    }
    const unchanged = later || named.every((one, at) => one.startsWith(`${PREFIX}${hashOf(contents[at]!)}/`))
    const content = contents.length === 1 ? contents[0]! : joined(contents)
    response
      .writeHead(200, {
        'content-type': TYPES[path.extname(files[0]!)] ?? 'application/octet-stream',
        'content-length': content.length,
        'cache-control': unchanged ? 'public, max-age=31536000, immutable' : 'no-store',
        'x-content-type-options': 'nosniff',
      })
      .end(request.method === 'HEAD' ? undefined : content)
  }

  private later(address: string): string | undefined {
    const [, place = '', name = ''] = LATER.exec(address) ?? []
    const folder = this.folders.get(place)
    return folder && path.join(folder, 'later', name)
  }
}

/** No script may run into the next one, and none may begin with a word that concerns them all. */
function joined(scripts: readonly Buffer[]): Buffer {
  return Buffer.concat(scripts.flatMap((script) => [Buffer.from(';\n'), script, Buffer.from('\n')]))
}

function hashOf(content: Buffer): string {
  return createHash('sha256').update(content).digest('hex').slice(0, 20)
}
