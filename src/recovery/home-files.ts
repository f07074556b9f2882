import { lstatSync } from 'node:fs'
import path from 'node:path'
import { PROFILE_PATCH_FILENAME } from '@kestrove-ai/kvr-app-boot'
import { moveOverSync } from '../common/move-over.ts'
import { syncFolder } from '../common/private-file.ts'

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
  syncFolder(home)
  return place
}
