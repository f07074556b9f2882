import { createRequire } from 'node:module'
import path from 'node:path'

/**
 * The folder of this package: the same whether the sources run or what was built from them. The
 * launcher asks too, and runs on whatever Node a machine has.
 */
export const packageRoot = path.dirname(createRequire(import.meta.url).resolve('kvr-plugin-desktop/package.json'))

/** A file that the package keeps at its root or below it. */
export function packageFile(...names: string[]): string {
  return path.join(packageRoot, ...names)
}

/** The built module of a package entry, such as `main` or `desktop-cli`. */
export function builtModule(name: string): string {
  return packageFile('lib', `${name}.js`)
}
