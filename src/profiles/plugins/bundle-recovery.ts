/*
 * Rewrites a profile's manifest and plugin state and deletes its patch, with a backup taken first.
 * Under two file locks it takes one snapshot of the three files, computes both new texts from it,
 * saves the snapshot, and compares it with the disk again before it changes anything. Each
 * finished step is then written to `recovery.json` in the backup folder, so an interrupted run
 * shows how far it came. Nothing is rolled back: a failure after the backup names the folder that
 * holds the former files.
 */
import { lstat, mkdtemp, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { PROFILE_PATCH_FILENAME, type ProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { syncFolderSync } from 'durable-files'
import { replacePrivateFile, replacePrivateFileSync } from '../../common/private-file.ts'
import { isMissing } from '../../common/regular-file.ts'
import { inUserData } from '../../common/user-data.ts'
import { DESKTOP_BASE_BUNDLES } from '../product-bundles.ts'
import {
  checkedProfileDir,
  type DesktopPluginStateBootstrap,
  desktopPluginBundleMutable,
  readDesktopProfileBundleNames,
} from '../profile-bundles.ts'
import { manifestPath, withProfileSection } from '../profile-manifest.ts'
import {
  ensurePrivateStateDirectory,
  MAX_STATE_BYTES,
  markersOf,
  parseState,
  readState,
} from './disabled-bundle-state.ts'

/** The files that a recovery changes, under the names that their backups get. */
interface Files<T> {
  'package.json': T
  'ravlin.patch.yml': T
  'plugin-state.json': T
}

/**
 * Brings a profile that keeps failing back to the product's own bundles: switches every other one
 * off and takes the profile's own patch away. Answers the directory that keeps the former files.
 */
export async function recoverDesktopProfileBundles(
  bootstrap: DesktopPluginStateBootstrap,
  authorize: () => void | Promise<void>,
): Promise<string> {
  const profileDir = checkedProfileDir(bootstrap)
  const { profileName, userData } = bootstrap
  const statePath = inUserData(userData, 'startupRecovery')
  const files: Files<string> = {
    'package.json': manifestPath(profileDir),
    'ravlin.patch.yml': path.join(profileDir, PROFILE_PATCH_FILENAME),
    'plugin-state.json': statePath,
  }
  // `mkdtemp` below creates the backup beside the state file and fails if that directory does not
  // exist.
  ensurePrivateStateDirectory(statePath)
  // The manifest's lock comes first wherever both are held.
  return withFileLock(files['package.json'], () =>
    withFileLock(statePath, async () => {
      // Nothing has been read or backed up yet, so a rejection here leaves no backup folder
      // behind.
      await authorize()
      const bundles = readDesktopProfileBundleNames(bootstrap)
      const markers = markersOf(readState(statePath), profileName) ?? []
      const before = await readAll(files)
      // Both new texts are made before the backup exists, so a missing manifest, bad JSON or an
      // oversized state throws while the profile is still untouched.
      const manifest = recoveredManifest(before['package.json'], bundles)
      const state = recoveredState(before['plugin-state.json'], profileName, [
        ...markers,
        ...bundles.filter(desktopPluginBundleMutable),
      ])

      // The random suffix gives each recovery a folder of its own, so an earlier backup is not
      // overwritten.
      const backup = await mkdtemp(path.join(path.dirname(statePath), 'plugin-recovery-'))
      for (const [name, bytes] of Object.entries(before)) {
        // Only an absent file is skipped. An empty one is still a Buffer, which is truthy, and
        // gets its copy.
        if (bytes) replacePrivateFileSync(path.join(backup, name), bytes)
      }
      syncFolderSync(path.dirname(backup))
      // Written to the progress file, so that a file which never existed can be told from one
      // whose copy is lacking.
      const absent = Object.keys(before).filter((name) => !before[name as keyof Files<unknown>])
      const completed: string[] = []
      // Steps add up in `completed` and the whole progress file is replaced each time, so a step
      // is listed only after it has finished.
      const record = async (...steps: string[]) => {
        completed.push(...steps)
        const progress = JSON.stringify({ version: 1, profileName, absent, completed })
        await replacePrivateFile(path.join(backup, 'recovery.json'), progress)
      }
      await record()

      // Permission may have been withdrawn while the backup was written; this is the last point
      // where stopping costs nothing.
      await authorize()
      // The locks hold back only writers that take them, so the bytes are compared with the
      // snapshot once more.
      if (!isSame(before, await readAll(files))) {
        throw new Error(`Profile changed during recovery; backup retained at ${backup}`)
      }
      try {
        // The marks go first: if the run stops before the manifest is replaced, the bundles it
        // still lists are already marked as disabled.
        await replacePrivateFile(statePath, state)
        await record('plugin-state')
        await replacePrivateFile(files['package.json'], manifest)
        await record('manifest')
        // `force` lets a profile without a patch pass this step.
        await rm(files['ravlin.patch.yml'], { force: true })
        syncFolderSync(profileDir)
        await record('patch-removed')
        await record('complete')
      } catch (cause) {
        // A failing `record` ends here too, so the last step may have been done without being
        // listed.
        throw new Error(`Plugin recovery incomplete; backup and progress retained at ${backup}`, { cause })
      }
      return backup
    }),
  )
}

/** The product's bundles, then the listed ones that no one can switch off. */
function recoveredManifest(bytes: Buffer | undefined, bundles: readonly string[]): string {
  if (!bytes) throw new Error('Profile manifest is missing.')
  // A Set keeps the first place of a name, so the base bundles lead and a listed duplicate of one
  // adds nothing.
  const kept = new Set([...DESKTOP_BASE_BUNDLES, ...bundles.filter((name) => !desktopPluginBundleMutable(name))])
  return render(withProfileSection(parse(bytes) as ProfileManifest, { bundles: [...kept] }))
}

/** Everything else in the state file stays as it was written, in its order. */
function recoveredState(bytes: Buffer | undefined, profileName: string, disabled: readonly string[]): string {
  const state = (bytes ? parse(bytes) : { version: 1, profiles: [] }) as { profiles: { profileName: string }[] }
  const own = state.profiles.find((entry) => entry.profileName === profileName)
  // With the mark `old` and the bundles `y` and `x` this gives `old`, `x`, `y`: duplicates and
  // base bundles drop out, the rest is sorted.
  const disabledBundles = [...new Set(disabled).difference(new Set(DESKTOP_BASE_BUNDLES))].sort()
  // The profile's entry moves to the end and keeps its other fields. Without a former entry `own`
  // is undefined, and spreading it adds nothing.
  const recovered = {
    ...state,
    profiles: [...state.profiles.filter((entry) => entry !== own), { ...own, profileName, disabledBundles }],
  }
  // The result is not used; the call is here so that anything it throws stops the recovery before
  // a file is written.
  parseState(recovered)
  const text = render(recovered)
  // Counts UTF-8 bytes, which can be more than the length of the string.
  if (Buffer.byteLength(text) > MAX_STATE_BYTES) throw new Error('Recovery state is too large.')
  return text
}

async function readAll(files: Files<string>): Promise<Files<Buffer | undefined>> {
  const contents = await Promise.all(
    Object.entries(files).map(async ([name, file]) => [name, await readIfPresent(file)]),
  )
  return Object.fromEntries(contents)
}

async function readIfPresent(file: string): Promise<Buffer | undefined> {
  try {
    // `lstat` does not follow links, so a symbolic link is refused even when it points to a
    // regular file.
    if (!(await lstat(file)).isFile()) throw new Error('Recovery refuses non-regular configuration files.')
    return await readFile(file)
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

function isSame(before: Files<Buffer | undefined>, after: Files<Buffer | undefined>): boolean {
  return (Object.keys(before) as (keyof Files<unknown>)[]).every((name) => {
    const [one, other] = [before[name], after[name]]
    // Two absent files are equal, since both are undefined; a file that appeared or vanished in
    // between counts as a change.
    return one && other ? one.equals(other) : one === other
  })
}

function parse(bytes: Buffer): unknown {
  // The decoder drops a leading byte order mark, on which `JSON.parse` would fail.
  return JSON.parse(new TextDecoder().decode(bytes))
}

function render(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`
}
