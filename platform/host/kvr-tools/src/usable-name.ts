import { existsSync } from 'node:fs'
import path from 'node:path'

/** Devices, signs with a meaning of their own, and ends that Windows leaves out. */
const UNUSABLE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)|[<>:"|?*\x00-\x1f]|[. ]$/i

/** Node makes files of any name on Windows. Other programs can neither open nor delete some of them. */
export function assertUsableName(target: string, platform = process.platform): void {
  // A file that exists can be changed, whatever it is called.
  if (platform !== 'win32' || existsSync(target)) return
  const { dir, base } = path.win32.parse(target)
  if (!base) return
  if (UNUSABLE.test(base))
    throw new Error(`Windows has no files and folders that are called "${base}". Choose another name.`)
  assertUsableName(dir, platform)
}
