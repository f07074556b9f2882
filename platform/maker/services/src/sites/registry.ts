import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { promisify } from 'node:util'
import type { ServicesBase } from '../index.ts'
import { type Call, Refusal, WRITTEN } from '../server.ts'
import { publish, type Release } from './registry-release.ts'

const PREFIX = '/registry/'
/** Sites begin with the first one and can be behind. Each release has an age, which pnpm asks for. */
const FORMER_RELEASES = [
  { version: '0.1.0', at: '2025-11-10T08:00:00.000Z' },
  { version: '1.0.0', at: '2026-03-02T08:00:00.000Z' },
]
const PRESENT_AT = '2026-09-14T08:00:00.000Z'

/**
 * A package registry at `/registry/`. It has the visual editor for sites, and sends whoever asks for
 * anything else to the registry that npm is set up with.
 */
export function offerRegistry({ server, url }: ServicesBase): void {
  const { manifest, files } = readPackage('@velquarin/astro-visual-editor')
  const { name, version } = manifest
  const latest = publish(manifest, files, PRESENT_AT)
  const former = FORMER_RELEASES.map((release) => publish({ ...manifest, version: release.version }, files, release.at))
  const releases = [...former, latest]

  const tarballPath = (release: Release) => `${name}/-/${release.manifest.version}.tgz`
  const describe = (release: Release) => {
    const dist = { ...release.dist, tarball: `${url()}${PREFIX}${tarballPath(release)}` }
    return { ...release.manifest, dist }
  }
  const describeAll = () => ({
    name,
    'dist-tags': { latest: version },
    versions: Object.fromEntries(releases.map((release) => [release.manifest.version, describe(release)])),
    time: Object.fromEntries(releases.map((release) => [release.manifest.version, release.at])),
    modified: latest.at,
  })

  let upstream: Promise<string> | undefined
  server.on(`* ${PREFIX}*`, async (call) => {
    const asked = call.url.pathname.slice(PREFIX.length)
    const wanted = decodeURIComponent(asked)
    if (wanted === name) return sendJson(call, describeAll())
    if (wanted === `${name}/latest`) return sendJson(call, describe(latest))
    const release = releases.find((one) => wanted === tarballPath(one))
    if (release) return send(call, 200, { 'content-type': 'application/octet-stream' }, release.tarball)

    upstream ??= configuredRegistry()
    const registry = await upstream
    if (registry.startsWith(`${url()}/`)) throw new Refusal(502, 'npm 的 registry 指向本服务自身。')
    return send(call, 307, { location: `${registry}${asked}${call.url.search}` })
  })
  // "npm ci" forgets the prefix when the lock file has no addresses.
  for (const route of ['GET /:name/-/:file', 'GET /:scope/:name/-/:file']) {
    server.on(route, (call) => send(call, 307, { location: `${PREFIX}${call.url.pathname.slice(1)}` }))
  }
}

interface Manifest {
  name: string
  version: string
  files: string[]
}

/** A package of this installation, with the files that it publishes. */
function readPackage(name: string): { manifest: Manifest; files: Map<string, Buffer> } {
  const file = createRequire(import.meta.url).resolve(`${name}/package.json`)
  const { private: _ours, ...manifest } = JSON.parse(readFileSync(file, 'utf8'))
  const read = (part: string): [string, Buffer] => [part, readFileSync(path.join(path.dirname(file), part))]
  return { manifest, files: new Map(manifest.files.map(read)) }
}

/** With a slash at its end. */
async function configuredRegistry(): Promise<string> {
  // On Windows npm is a script, which only a shell runs.
  const { stdout } = await promisify(execFile)('npm config get registry', { shell: true })
  return `${stdout.trim().replace(/\/+$/, '')}/`
}

function sendJson(call: Call, value: object): typeof WRITTEN {
  return send(call, 200, { 'content-type': 'application/json' }, JSON.stringify(value))
}

function send(
  { response }: Call,
  status: number,
  headers: Record<string, string>,
  body?: string | Buffer,
): typeof WRITTEN {
  response.writeHead(status, headers).end(body)
  return WRITTEN
}
