import { WINDOWS_DEVICE } from '../common/windows-device-contract.ts'

const MAX_DIRECTORY_NAME_LENGTH = 100
const FORBIDDEN_CHARACTERS = /[\x00-\x1f\x7f/\\:*?"<>|]/

/** Whether a folder can have this name on every system. */
export function isSafeSiteDirectoryName(name: string): boolean {
  return (
    name.length > 0 &&
    name.length <= MAX_DIRECTORY_NAME_LENGTH &&
    name === name.trim() &&
    !name.startsWith('.') &&
    !name.endsWith('.') &&
    !FORBIDDEN_CHARACTERS.test(name) &&
    !WINDOWS_DEVICE.test(name)
  )
}

/** The folder that `git clone` would make for this address. */
export function repositoryDirectoryName(repoUrl: string): string | undefined {
  const last = repoUrl.trim().split(/[/:]/).findLast(Boolean) ?? ''
  return safe(last.replace(/\.git$/, ''))
}

/** For want of an address. Nothing for a text without Latin letters and digits. */
export function siteDirectorySlug(value: string): string | undefined {
  const slug = value
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
  return safe(slug.slice(0, MAX_DIRECTORY_NAME_LENGTH))
}

function safe(name: string): string | undefined {
  return isSafeSiteDirectoryName(name) ? name : undefined
}
