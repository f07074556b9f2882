import { createHash } from 'node:crypto'

interface Manifest {
  peerDependencies?: Record<string, string>
  peerDependenciesMeta?: Record<string, { optional?: boolean }>
}

const HOST_SCOPE = '@kestrove-ai/'
/** pnpm counts only the files that lie in the profile. */
const NO_HOOKS_OF_ITS_OWN = `sha256-${createHash('sha256').digest('base64')}`

/**
 * What pnpm asks about each package. Plugins may name packages of the host as peers: it brings them itself, and no
 * registry has them.
 */
export const hooks = {
  readPackage<T extends Manifest>(manifest: T): T {
    const ofHost = Object.keys(manifest.peerDependencies ?? {}).filter((name) => name.startsWith(HOST_SCOPE))
    const optional = Object.fromEntries(ofHost.map((name) => [name, { optional: true }]))
    return { ...manifest, peerDependenciesMeta: { ...manifest.peerDependenciesMeta, ...optional } }
  },
  /** A lockfile that tells of these hooks could only be installed with them. Hooks of the profile's own stay in it. */
  afterAllResolved(lockfile: { pnpmfileChecksum?: string }) {
    const { pnpmfileChecksum, ...others } = lockfile
    return pnpmfileChecksum === NO_HOOKS_OF_ITS_OWN ? others : lockfile
  },
}
