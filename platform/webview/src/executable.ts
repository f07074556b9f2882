import { createRequire } from 'node:module'
import path from 'node:path'

/** The program that runs the desktop. Also an older Node may ask for it, to start it. */
const executable = path.join(
  path.dirname(createRequire(import.meta.url).resolve('node/package.json')),
  'bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
)

export default executable
