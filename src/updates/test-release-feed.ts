import { hash } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

/** The least that Windows takes for a program, followed by what makes it this release's. */
export function windowsProgram(version: string): Buffer {
  const start = Buffer.alloc(64)
  start.write('MZ')
  start.writeUInt32LE(64, 60)
  return Buffer.concat([start, Buffer.from('PE\0\0'), Buffer.from(version.repeat(100_000))])
}

/** What a release for Windows publishes. `url` and `sha512` may be wrong on purpose. */
export function windowsRelease(version: string, { url, sha512 }: { url?: string; sha512?: string } = {}) {
  const installer = windowsProgram(version)
  const file = {
    url: url ?? `Velquarin-${version}-x64-Setup.exe`,
    size: installer.length,
    sha512: sha512 ?? hash('sha512', installer, 'base64'),
  }
  return { 'latest.yml': JSON.stringify({ version, files: [file] }), [file.url]: installer }
}

type Files = Record<string, string | Buffer | ((response: ServerResponse) => void)>

/**
 * A release feed on this machine until the running test ends, also as a proxy that leads there from everywhere.
 * `publish` replaces everything that it serves.
 */
export async function releaseFeed(files: Files = {}) {
  let published = files
  const asked: string[] = []
  const server = createServer((request, response) => {
    const name = request.url!.slice(1)
    asked.push(name)
    const file = published[name]
    if (typeof file === 'function') file(response)
    else response.writeHead(file === undefined ? 404 : 200).end(file)
  })
  server.on('connect', (_request, socket) => {
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    server.emit('connection', socket)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close().closeAllConnections())
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Every file that somebody wanted. */
    asked,
    publish(files: Files) {
      published = files
    },
  }
}
