// Whether the application of this user runs, whichever clone it comes from. As a program it ends with 0 if it does.
import { isInstanceRunning } from '../platform/webview/src/instance-lock.ts'
import { defaultDesktopUserDataDirectory } from '../src/launch/app-identity.ts'

export const isRunning = () => isInstanceRunning(defaultDesktopUserDataDirectory())

if (import.meta.main) process.exitCode = isRunning() ? 0 : 1
