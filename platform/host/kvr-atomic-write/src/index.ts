export { withFileLock, writeFileAtomic } from 'durable-files'
