import { lstatSync, mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { PROFILE_PATCH_FILENAME } from '@kestrove-ai/kvr-app-boot'
import { openPath } from 'desktop-webview'
import { moveOverSync, syncFolderSync } from 'durable-files'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '../common/private-file.ts'
import { runToEnd } from '../common/watched-process.ts'

/** Where a profile is set up, for a user who mends it by hand. */
export interface DesktopConfigurationPaths {
  settingsDocument: string
  profilePatch: string
  profileManifest: string
  profileDirectory: string
}

export interface Opener {
  platform: NodeJS.Platform
  /** Answers why it could not, or "". */
  openPath(target: string): Promise<string>
  run: typeof runToEnd
}

const LIMITS = { timeoutMs: 10_000, maxOutputBytes: 64 * 1024 }

/** Opens a file of the profile in the user's own program for it. */
export async function openConfigurationPath(
  paths: DesktopConfigurationPaths,
  kind: keyof DesktopConfigurationPaths,
  { platform, openPath: open, run }: Opener = { platform: process.platform, openPath, run: runToEnd },
): Promise<void> {
  const target = paths[kind]
  if (kind === 'settingsDocument') {
    // A profile whose settings were never changed has none yet.
    makeEmptyFile(target)
    // Its usual program on macOS may be one that only shows it.
    if (platform === 'darwin') {
      const { exitCode, stderr } = await run('/usr/bin/open', ['-t', target], LIMITS)
      if (exitCode !== 0) throw new Error(stderr.trim() || `/usr/bin/open could not open ${target}`)
      return
    }
  }
  const failure = await open(target)
  if (failure) throw new Error(failure)
}

function makeEmptyFile(file: string): void {
  mkdirSync(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER })
  try {
    writeFileSync(file, '', { flag: 'wx', mode: PRIVATE_FILE })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}

/** Every profile starts with these: no other profile helps against a mistake there, nor an earlier state of one. */
const HOME_FILES = [
  PROFILE_PATCH_FILENAME,
  'settings.yaml',
  'settings.yaml.imported',
  'legacy-agent-presets.patch.yml',
  '.agent-presets',
]

export function listHomeFiles(home: string): string[] {
  return HOME_FILES.filter((name) => lstatSync(path.join(home, name), { throwIfNoEntry: false }))
}

/** Gives it a name under which no start looks for it. Answers its new place. */
export function setHomeFileAside(home: string, name: string): string {
  if (!listHomeFiles(home).includes(name)) throw new Error(`${name} is not there to be set aside.`)
  const file = path.join(home, name)
  const place = `${file}.aside-${new Date().toISOString().replaceAll(':', '')}`
  moveOverSync(file, place)
  syncFolderSync(home)
  return place
}
