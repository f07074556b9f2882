export { makeFolder, syncFolder } from './folders.ts'
export { takeLock, withFileLock } from './lock.ts'
export { removeLeftovers, writeFileAtomic } from './replace.ts'
