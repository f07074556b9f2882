import { execFile } from 'node:child_process'
import { realpathSync } from 'node:fs'
import { registerHooks } from 'node:module'
import { fileURLToPath } from 'node:url'

const FILE = String.raw`((?:file:|/|[A-Z]:\\)[^()\n]*?:\d+)`
const FRAME = new RegExp(String.raw`^ +at (?:async )?(?:.*\()?${FILE}(?::\d+)?\)?$`, 'gm')
const HEADING = new RegExp(`^${FILE}$`, 'm')

interface Failed {
  error: unknown
  packageDir?: string
  importAgain(): Promise<unknown>
}

/** Where in a plugin's code an error comes from, as a file with its line. */
export async function placeOf({ error, packageDir, importAgain }: Failed): Promise<string | undefined> {
  if (!(error instanceof Error) || !error.stack) return undefined
  // Its text names the file that asks for a missing package; the stack knows only the host's.
  if ((error as NodeJS.ErrnoException).code === 'ERR_MODULE_NOT_FOUND') return undefined
  const frames = [...error.stack.matchAll(FRAME)].map(([, place]) => place!)
  const own = packageDir && realpathSync(packageDir)
  // What the plugin has called may have thrown it.
  const place = frames.find((frame) => own && frame.includes(own)) ?? HEADING.exec(error.stack)?.[1] ?? frames[0]
  if (!place) return error instanceof SyntaxError ? await brokenModule(importAgain) : undefined
  return place.startsWith('file:') ? fileURLToPath(place) : place
}

/** A module that can't be parsed is in no stack: it is the last one that Node reads. */
async function brokenModule(importAgain: () => Promise<unknown>): Promise<string | undefined> {
  let last: string | undefined
  const hooks = registerHooks({
    load: (url, context, next) => {
      last = url
      return next(url, context)
    },
  })
  await importAgain().catch(() => undefined)
  hooks.deregister()
  if (!last?.startsWith('file:')) return last
  const file = fileURLToPath(last)
  const checked = Promise.withResolvers<string>()
  execFile(process.execPath, ['--check', file], (_error, _stdout, stderr) => checked.resolve(stderr))
  return HEADING.exec(await checked.promise)?.[1] ?? file
}
