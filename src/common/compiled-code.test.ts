import { execFileSync } from 'node:child_process'
import { chownSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { testFolder, writeFiles } from './test-folder.ts'

const MODULE = path.join(import.meta.dirname, 'compiled-code.ts')
/** Does as package managers do. */
const CHILD = `const { enableCompileCache, getCompileCacheDir } = require('node:module')
enableCompileCache()
process.stdout.write(getCompileCacheDir() ?? 'nowhere')`
const PROGRAM = `import(${JSON.stringify(MODULE)}).then(({ keepCompiledCode }) => {
  keepCompiledCode()
  require('node:child_process').spawnSync(process.execPath, ['-e', ${JSON.stringify(CHILD)}], { stdio: 'inherit' })
})`

const isRoot = process.getuid?.() === 0

test.runIf(process.platform === 'linux')(
  'programs that are started keep compiled code with the user, or nowhere',
  () => {
    const cache = testFolder()
    const kept = (environment: NodeJS.ProcessEnv = {}) => {
      const env = { PATH: process.env.PATH, XDG_CACHE_HOME: cache, TMPDIR: cache, ...environment }
      return path.relative(cache, execFileSync(process.execPath, ['-e', PROGRAM], { env, encoding: 'utf8' }))
    }
    expect(kept()).toMatch(/^velquarin-code\//)
    expect(kept({ NODE_COMPILE_CACHE: path.join(cache, 'chosen') })).toMatch(/^chosen\//)

    writeFiles(cache, { 'file/velquarin-code': 'no folder' })
    expect(kept({ XDG_CACHE_HOME: path.join(cache, 'file') })).toMatch(/nowhere$/)
    if (!isRoot) return
    for (const foreign of ['theirs', 'ours/velquarin-code']) {
      const folder = path.join(cache, foreign)
      mkdirSync(folder, { recursive: true })
      chownSync(folder, 4711, 4711)
      expect(kept({ XDG_CACHE_HOME: path.join(cache, foreign.split('/')[0]!) })).toMatch(/nowhere$/)
    }
  },
)
