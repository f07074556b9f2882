import { randomUUID } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { initProfile, type ProfileManifest, readProfileManifest } from '@kestrove-ai/kvr-app-boot'
import { withFileLock } from '@kestrove-ai/kvr-atomic-write'
import { moveOverSync, syncFolderSync } from 'durable-files'
import { replacePrivateFileSync } from '../common/private-file.ts'
import { DESKTOP_PACKAGE_NAME } from './product-bundles.ts'
import { manifestPath, manifestText } from './profile-manifest.ts'

/** What a new profile is made of. */
export interface ProfileTemplate {
  bundles: readonly string[]
  /** What the manifest holds beyond that. */
  finish(manifest: ProfileManifest): ProfileManifest
}

/** Builds a profile beside its place, and `publish` brings it there: no start ever meets half of one. */
export function buildProfile(dir: string, template: ProfileTemplate, publish: (staged: string) => void): void {
  const staged = stagingPath(dir, 'creating')
  try {
    initProfile(staged, template.bundles)
    const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, staged)
    const named = { ...manifest, name: `kvr-profile-${path.basename(dir)}` }
    replacePrivateFileSync(manifestPath(staged), manifestText(template.finish(named)))
    publish(staged)
    syncFolderSync(path.dirname(dir))
  } finally {
    try {
      rmSync(staged, { recursive: true, force: true })
    } catch {
      // The first failure is the one to tell, and the next start removes what is left.
    }
  }
}

/** Makes a profile out of a folder that has none yet, and may hold settings or packages already. */
export async function provideProfile(dir: string, template: ProfileTemplate): Promise<void> {
  if (existsSync(manifestPath(dir))) return
  await withFileLock(manifestPath(dir), () => {
    if (existsSync(manifestPath(dir))) return
    buildProfile(dir, template, (staged) => {
      mkdirSync(dir, { recursive: true, mode: 0o700 })
      const isManifest = (file: string) => file === manifestPath(staged)
      cpSync(staged, dir, { recursive: true, force: false, filter: (file) => !isManifest(file) })
      // Last, as a folder with a manifest is a profile.
      moveOverSync(manifestPath(staged), manifestPath(dir))
      syncFolderSync(dir)
    })
  })
}

/** A hidden neighbour of the profile directory, so that one rename moves the profile there or back. */
export function stagingPath(dir: string, purpose: 'creating' | 'deleting'): string {
  return path.join(path.dirname(dir), `.${path.basename(dir)}.${purpose}-${process.pid}-${randomUUID()}`)
}

export function isStagingName(name: string): boolean {
  return STAGING_NAME.test(name)
}

/** Removes what earlier runs of the application have left of profiles that came or went when they died. */
export async function removeAbandonedProfiles(home: string): Promise<void> {
  const profiles = path.join(home, 'profiles')
  for (const name of existsSync(profiles) ? readdirSync(profiles) : []) {
    const [, owner] = STAGING_NAME.exec(name) ?? []
    if (owner === undefined || Number(owner) === process.pid) continue
    await rm(path.join(profiles, name), { recursive: true, force: true })
  }
}

const STAGING_NAME = /^\..+\.(?:creating|deleting)-(\d+)-[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/s
