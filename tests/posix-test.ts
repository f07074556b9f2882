import { test } from 'vitest'

/** For what Windows has not: the shells, permissions and signals of POSIX, its paths, and links that anybody may make. */
export const posixTest = test.skipIf(process.platform === 'win32')
