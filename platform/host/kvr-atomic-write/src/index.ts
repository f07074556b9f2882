export { withFileLock } from './lock.ts'
export { writeFileAtomic } from './replace.ts'
