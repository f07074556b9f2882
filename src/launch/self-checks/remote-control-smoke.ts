import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { UNPACKED_SEGMENT } from 'desktop-webview/constants'
import { installProfilePackageResolver } from '../../profiles/packages/profile-package-resolver.ts'
import { saysVersion } from './native-parts.ts'
import { importWith, smokeFailure } from './smoke-failure.ts'

const REMOTE_CONTROL = 'kvr-plugin-velquarin-remote'

type Resolve = (specifier: string) => string

/**
 * Loads the remote control as a profile does, and runs what it brings: `uv`, and the router of Ploverix, which must lie
 * where the system can start it.
 */
export async function smokeRemoteControl(
  resources: string,
  scratch: string,
  resolve: Resolve = (specifier) => import.meta.resolve(specifier),
  { platform, arch }: { platform: string; arch: string } = process,
): Promise<void> {
  const release = installProfilePackageResolver(pathToFileURL(path.join(scratch, 'package.json')).href)
  try {
    const entry = await importHost(resolve)
    const find = createRequire(entry).resolve
    const program = path.join('bin', platform === 'win32' ? 'uv.exe' : 'uv')
    const native = createRequire(find('@dataiku/uv/package.json')).resolve
    const uv = path.join(path.dirname(native(`@dataiku/uv-${platform}-${arch}/package.json`)), program)
    const manifest = find('ploverix/package.json')
    const { main } = JSON.parse(readFileSync(manifest, 'utf8'))
    const ploverix = await import(pathToFileURL(path.join(path.dirname(manifest), main)).href)
    if (!(await saysVersion(uv, 'uv'))) throw smokeFailure('could not execute packaged uv')
    const router: string = ploverix.routerExecutable()
    const unpacked = path.join(resources, UNPACKED_SEGMENT) + path.sep
    if (!router.startsWith(unpacked) || !existsSync(router)) {
      throw smokeFailure('could not resolve the packaged Ploverix Router')
    }
  } finally {
    release()
  }
}

async function importHost(resolve: Resolve): Promise<string> {
  const failure = (cause?: unknown) => smokeFailure('could not import the packaged remote control Host', cause)
  let entry: string
  try {
    entry = resolve(REMOTE_CONTROL)
  } catch (cause) {
    throw failure(cause)
  }
  await importWith(entry, ['apply'], failure)
  return entry
}
