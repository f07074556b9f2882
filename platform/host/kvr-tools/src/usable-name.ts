import path from 'node:path'

/** Devices, signs with a meaning of their own, and ends that Windows leaves out. */
const UNUSABLE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)|[<>:"|?*\x00-\x1f]|[. ]$/i

/** Node makes files of any name on Windows. Other programs can neither open nor delete some of them. */
export function assertUsableName(target: string, platform = process.platform): void {
  if (platform !== 'win32') return
  const { root } = path.win32.parse(target)
  const name = target
    .slice(root.length)
    .split('\\')
    .find((part) => UNUSABLE.test(part))
  if (name) throw new Error(`Windows has no files and folders that are called "${name}". Choose another name.`)
}
