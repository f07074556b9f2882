/*
 * Builds the argument lists with which npm or pnpm first locks one exact editor version and then
 * installs from that lock. Both lists keep package scripts from running and end in the same strict
 * flags and folder flags, so the plan and the install follow one set of rules. Nothing is run
 * here; the caller gets plain arrays.
 */
import type { EditorUpdateSnapshot } from './admission.ts'
import { EDITOR_PACKAGE } from './version.ts'

/** Locks the exact version in a copy of the project without packages. */
export function planArguments(snapshot: EditorUpdateSnapshot, target: string, folder: string): string[] {
  const isNpm = snapshot.manager === 'npm'
  // `dependencies` has no entry in the table, so it falls to `--save-prod`.
  const group = GROUP_FLAGS[snapshot.group] ?? '--save-prod'
  const lockOnly = isNpm ? '--package-lock-only' : '--lockfile-only'
  const wanted = [`${EDITOR_PACKAGE}@${target}`, group, '--save-exact', lockOnly, '--ignore-scripts']
  return [isNpm ? 'install' : 'add', ...wanted, ...strictFlags(snapshot), ...places(snapshot, folder)]
}

/** Installs what is locked. */
export function installArguments(snapshot: EditorUpdateSnapshot): string[] {
  // pnpm fails when lock file and manifest disagree, instead of writing a new lock.
  const frozen = snapshot.manager === 'npm' ? [] : ['--frozen-lockfile']
  return ['install', ...frozen, '--ignore-scripts', ...strictFlags(snapshot), ...places(snapshot, snapshot.root)]
}

const GROUP_FLAGS: Record<string, string> = {
  devDependencies: '--save-dev',
  optionalDependencies: '--save-optional',
}

function strictFlags({ manager, workspaceConfig }: EditorUpdateSnapshot): string[] {
  if (manager === 'npm') {
    return [
      '--strict-peer-deps',
      '--engine-strict',
      '--legacy-peer-deps=false',
      '--force=false',
      '--no-audit',
      '--no-fund',
      '--global=false',
      '--include=dev',
      '--include=optional',
    ]
  }
  // Without a workspace config the project must not join a workspace in a folder above; with one,
  // pnpm would refuse to add to the workspace root unless that check is off.
  return [
    '--strict-peer-dependencies',
    '--engine-strict',
    workspaceConfig === undefined ? '--ignore-workspace' : '--config.ignore-workspace-root-check=true',
    '--ignore-pnpmfile',
    '--prod=false',
    '--global=false',
    '--force=false',
    '--config.manage-package-manager-versions=false',
    '--reporter=append-only',
    '--modules-dir=node_modules',
    '--virtual-store-dir=node_modules/.pnpm',
  ]
}

function places({ manager }: EditorUpdateSnapshot, folder: string): string[] {
  if (manager === 'npm') return ['--prefix', folder, '--package-lock=true']
  return ['--dir', folder, '--lockfile-dir', folder, '--config.node-linker=isolated']
}
