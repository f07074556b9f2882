import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import path from 'node:path'

const PREFIX = '/_kvr/files/'

/** Beside a script, what it loads later: files that name their content themselves. */
const LATER = /^(\/_kvr\/files\/[^/]+\/)later\/([\w.-]+\.js)$/

const TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.map': 'application/json',
}

interface Content {
  file: string
  /** What the address promises; missing where the file's own name does. */
  hash?: string
}

/** Files under addresses that name their content. */
export class FileShelf {
  readonly #contents = new Map<string, readonly Content[]>()
  readonly #folders = new Map<string, string>()
  readonly #known = new Map<string, { stamp: string; address: string }>()

  addressOf(file: string): string {
    const { mtimeMs, size } = statSync(file)
    const stamp = `${mtimeMs} ${size}`
    const known = this.#known.get(file)
    if (known?.stamp === stamp) return known.address
    const hash = hashOf(readFileSync(file))
    const place = `${PREFIX}${hash}/`
    const address = place + path.basename(file)
    this.#known.set(file, { stamp, address })
    this.#contents.set(address, [{ file, hash }])
    this.#folders.set(place, path.dirname(file))
    return address
  }

  /** One address for the scripts of several, in their order. */
  addressOfAll(addresses: readonly string[]): string {
    const address = `${PREFIX}${hashOf(Buffer.from(addresses.join('\n')))}/client.js`
    const contents = addresses.flatMap((one) => this.#contents.get(one)!)
    this.#contents.set(address, contents)
    return address
  }

  holds(address: string): boolean {
    return address.startsWith(PREFIX)
  }

  has(address: string): boolean {
    return this.#contents.has(address)
  }

  async serve(address: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const wanted = this.#contents.get(address) ?? this.#later(address)
    if (!wanted || (request.method !== 'GET' && request.method !== 'HEAD')) {
      response.writeHead(wanted ? 405 : 404).end()
      return
    }
    const found = await Promise.all(wanted.map(({ file }) => readFile(file))).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
    })
    if (!found) {
      response.writeHead(404).end()
      return
    }
    const unchanged = wanted.every(({ hash }, at) => !hash || hash === hashOf(found[at]!))
    const content = found.length === 1 ? found[0]! : joined(found)
    response
      .writeHead(200, {
        'content-type': TYPES[path.extname(wanted[0]!.file)] ?? 'application/octet-stream',
        'content-length': content.length,
        'cache-control': unchanged ? 'public, max-age=31536000, immutable' : 'no-store',
        'x-content-type-options': 'nosniff',
      })
      .end(request.method === 'HEAD' ? undefined : content)
  }

  #later(address: string): Content[] | undefined {
    const [, place = '', name = ''] = LATER.exec(address) ?? []
    const folder = this.#folders.get(place)
    return folder ? [{ file: path.join(folder, 'later', name) }] : undefined
  }
}

/** No script may run into the next one, and none may begin with a word that concerns them all. */
function joined(scripts: readonly Buffer[]): Buffer {
  return Buffer.concat(scripts.flatMap((script) => [Buffer.from(';\n'), script, Buffer.from('\n')]))
}

function hashOf(content: Buffer): string {
  return hash('sha256', content).slice(0, 20)
}
