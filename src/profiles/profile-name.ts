import path from 'node:path'
import { resolveProfileDir } from '@kestrove-ai/kvr-app-boot'
import { WINDOWS_DEVICE } from '../common/windows-device-contract.ts'

const MAX_PROFILE_NAME_BYTES = 255
const FORBIDDEN_CHARACTERS = /[/\\<>:"|?*\u0000-\u001f\u007f-\u009f]/

/** Refuses every name that can't be a directory on each platform, or that would lead somewhere else. */
export function assertDesktopProfileName(name: unknown): asserts name is string {
  if (
    typeof name !== 'string' ||
    !name ||
    name === 'node_modules' ||
    // Covers "." and ".." too.
    /[. ]$/.test(name) ||
    FORBIDDEN_CHARACTERS.test(name) ||
    WINDOWS_DEVICE.test(name) ||
    Buffer.byteLength(name) > MAX_PROFILE_NAME_BYTES
  ) {
    throw new Error(`kvr-plugin-desktop: invalid desktop profile name ${JSON.stringify(name)}`)
  }
  resolveProfileDir(name, path.resolve('/'))
}
