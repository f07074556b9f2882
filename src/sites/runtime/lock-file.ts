import { isRecord } from '../../common/records.ts'
import { parseYaml } from '../../common/yaml-document.ts'
import { recordOf } from './package-inputs.ts'
import type { SitePackageManagerKind } from './package-manager.ts'

export type LockEntries = Record<string, Record<string, unknown>>

/** The lock file of npm or pnpm. */
export class DependencyLock {
  readonly manager: SitePackageManagerKind
  readonly content: Record<string, unknown>
  readonly packages: LockEntries
  /** Of pnpm: each package once for every set of others that it works with. */
  readonly snapshots: LockEntries

  constructor(manager: SitePackageManagerKind, text: string, parseJson: (text: string) => unknown = JSON.parse) {
    this.manager = manager
    this.content = recordOf(manager === 'npm' ? parseJson(text) : parseYaml(text.replace(PNPM_OWN_PACKAGES, '')))
    this.packages = entriesOf(this.content.packages)
    this.snapshots = entriesOf(this.content.snapshots)
  }

  /** Whether it is of a known version, and of this project alone. */
  get isSupported(): boolean {
    const { lockfileVersion, packages, importers } = this.content
    if (this.manager === 'npm') return [2, 3].includes(lockfileVersion as number) && isRecord(packages)
    return isRecord(importers) && Object.keys(importers).join() === '.' && isRecord(importers['.'])
  }

  /** What the project asked for when it was locked. */
  declared(group: string): Record<string, unknown> {
    if (this.manager === 'npm') return recordOf(this.packages['']?.[group])
    return Object.fromEntries(Object.entries(this.#direct(group)).map(([name, { specifier }]) => [name, specifier]))
  }

  /** The version of a package that the project itself asks for. */
  version(name: string, groups: readonly string[]): unknown {
    if (this.manager === 'npm') return this.packages[`node_modules/${name}`]?.version
    const version = groups.map((group) => this.#direct(group)[name]?.version).find(Boolean)
    // "1.2.3(peer@1.0.0)", and "other@1.2.3" for another package under this name.
    return typeof version === 'string' ? version.replace(/\(.*/s, '').split('@').at(-1) : undefined
  }

  #direct(group: string): LockEntries {
    return entriesOf(recordOf(recordOf(this.content.importers)['.'])[group])
  }
}

/** A document before the project's own, with the pnpm that the project wants to be used. */
const PNPM_OWN_PACKAGES = /^---\r?\n.*?\r?\n---\r?\n/s

function entriesOf(value: unknown): LockEntries {
  return Object.fromEntries(Object.entries(recordOf(value)).map(([name, entry]) => [name, recordOf(entry)]))
}
