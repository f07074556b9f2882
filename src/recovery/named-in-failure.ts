import { realpathSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'

/** Whether a failure speaks of a package of the profile, by its name or by one of its files. Proves no guilt. */
export function isNamedIn(failure: string, packageName: string, profileDir: string): boolean {
  const name = RegExp.escape(packageName)
  if (new RegExp(`(?:^|[\\s"'(])${name}(?:["':,@。]|\\.?$|\\.\\s)`, 'm').test(failure)) return true
  const folder = path.join(profileDir, 'node_modules', packageName)
  return [folder, realPath(folder)].some(
    (place) => failure.includes(place + path.sep) || failure.includes(`${pathToFileURL(place)}/`),
  )
}

function realPath(folder: string): string {
  try {
    return realpathSync(folder)
  } catch {
    return folder
  }
}
