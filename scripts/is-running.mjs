// Ends with 0 while the application of this user runs, whichever clone it comes from.
import { isInstanceRunning } from '../platform/webview/src/instance-lock.ts'
import { defaultDesktopUserDataDirectory } from '../src/launch/app-identity.ts'

process.exitCode = isInstanceRunning(defaultDesktopUserDataDirectory()) ? 0 : 1
