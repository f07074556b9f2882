/*
 * Serves the files of one folder to pages under a custom scheme, builds addresses for them, and
 * brings the application's window forward. The address builder and the request handler rely on the
 * same containment check, so an address is made or answered with a file only for a path strictly
 * below the root. A partition has to be registered before its pages can load such addresses.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Window } from 'desktop-webview'
import { app, session } from 'desktop-webview'
import { packageFile } from '../common/package-paths.ts'

export const NATIVE_UI_SCHEME = 'kvr-native'
export const NATIVE_UI_HOST = 'ui'
/** Where the build puts the pages of `native-ui/`. */
export const NATIVE_UI_ROOT = packageFile('lib', 'native-ui')

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.woff2': 'font/woff2',
}

/**
 * Partitions that already have a handler; undefined stands for a call without a partition.
 */
const served = new Set<string | undefined>()

/** Serves a folder read-only to the pages of a storage partition. Each keeps its first folder. */
export function ensureNativeUiProtocol(assetRoot: string, partition?: string): void {
  if (served.has(partition)) return
  const root = path.resolve(assetRoot)
  session(partition).handleScheme(NATIVE_UI_SCHEME, ({ url }) => answer(root, new URL(url)))
  served.add(partition)
}

/** The address of a document below the asset root. */
export function nativeUiUrl(assetRoot: string, document: string, paths: path.PlatformPath = path): string {
  const root = paths.resolve(assetRoot)
  const file = paths.resolve(root, document)
  if (!isInside(root, file, paths)) throw new Error('kvr-plugin-desktop: native UI document is outside its asset root')
  return `${NATIVE_UI_SCHEME}://${NATIVE_UI_HOST}/${paths.relative(root, file).replaceAll(paths.sep, '/')}`
}

/** Whether turning to the application as a whole should bring its window forward. */
export function applicationNeedsReveal(window: Window, mac = app.mac): boolean {
  return window.minimized || !window.visible || mac?.hidden === true
}

export function revealApplication(window: Window, mac = app.mac): void {
  if (mac?.hidden) mac.show()
  if (window.minimized) window.restore()
  window.show()
  window.focus()
}

async function answer(root: string, { host, pathname }: URL): Promise<Response> {
  if (host !== NATIVE_UI_HOST) return refusal(404, 'Not found')
  let name: string
  try {
    // Decoding comes before the containment check, so an encoded ..%2F is judged as the path it
    // means. A stray % throws and gives 400.
    name = decodeURIComponent(pathname)
  } catch {
    return refusal(400, 'Bad request')
  }
  // The leading dot makes /card/a.html relative; without it, resolve would take the name as
  // absolute and drop the root.
  const file = path.resolve(root, `.${name}`)
  if (!isInside(root, file)) return refusal(403, 'Forbidden')
  try {
    const type = CONTENT_TYPES[path.extname(file).toLowerCase()] ?? 'application/octet-stream'
    // The read is awaited inside the try, so a folder or a missing file ends as 404 instead of a
    // rejection.
    return new Response(await readFile(file), { headers: { 'content-type': type } })
  } catch {
    return refusal(404, 'Not found')
  }
}

function refusal(status: number, text: string): Response {
  return new Response(text, { status, headers: { 'content-type': 'text/plain' } })
}

function isInside(root: string, file: string, paths: path.PlatformPath = path): boolean {
  const relative = paths.relative(root, file)
  // An empty result is the root itself, and an absolute one lies on another Windows drive. The
  // separator belongs to the prefix test, so ../x is refused while a file named ..notes is not.
  return relative !== '' && relative !== '..' && !relative.startsWith(`..${paths.sep}`) && !paths.isAbsolute(relative)
}
